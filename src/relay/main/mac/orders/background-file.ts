import { noteFault } from '../../../../base/faults.ts';
import type { Disk } from '../../../../base/main/services.ts';
import { replaceDurably } from '../../../../base/main/write.ts';
import { createQueue } from '../../../../base/queue.ts';

/**
 * Writes a record whole, in the background and one write at a time. What changes meanwhile shares the next write, so no
 * number of agents makes more than two wait.
 */
export function backgroundWriter(
  disk: Disk,
  file: string,
  content: () => unknown,
  failed: (failure: unknown) => void,
): () => void {
  const inTurn = createQueue();
  let isAwaited = false;

  async function write(): Promise<void> {
    isAwaited = false;
    await replaceDurably(disk, file, [JSON.stringify(content())]);
  }
  return () => {
    if (isAwaited) return;
    isAwaited = true;
    inTurn(write).catch((failure) => {
      noteFault(failure);
      failed(failure);
    });
  };
}
