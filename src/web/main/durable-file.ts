// Files whose every change is on disk before anything goes on, written in the background.
import { dirname } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import { flushFolderAsync } from '../../base/main/flush.ts';
import type { Disk } from '../../base/main/services.ts';
import { PRIVATE } from '../../base/main/write.ts';

/**
 * Keeps a file that only grows. `size` is that of its whole lines: what stands behind them was cut as it was written.
 */
export function createLog(disk: Disk, file: string, size: number) {
  let end = size;
  /**
   * True while something may stand behind the whole lines. A line would go on in the middle of that, and neither could
   * be read again.
   */
  let endsTorn = true;
  // With these flags the system flushes what it writes before it answers. Web mode runs on Linux alone, which knows
  // them.
  const { O_APPEND, O_CREAT, O_WRONLY, O_DSYNC } = disk.fs.constants;
  const flags = O_APPEND | O_CREAT | O_WRONLY | O_DSYNC;

  return {
    size: () => end,

    /** Adds lines, which are on disk when it resolves. When it rejects, nothing has changed. */
    async append(lines: string): Promise<void> {
      const bytes = Buffer.from(lines);
      const handle = await disk.fs.promises.open(file, flags, PRIVATE);
      try {
        if (endsTorn) await handle.truncate(end);
        endsTorn = true;
        const { bytesWritten } = await handle.write(bytes);
        // A disk that fills up in the middle reports no failure. The rest is offered again to get the reason.
        if (bytesWritten < bytes.length) await handle.appendFile(bytes.subarray(bytesWritten));
        if (end === 0) await flushFolderAsync(disk, dirname(file));
        end += bytes.length;
        endsTorn = false;
      } catch (failure) {
        // A start that comes before the next line should find nothing of this one.
        await attemptAsync(() => handle.truncate(end));
        throw failure;
      } finally {
        void attemptAsync(() => handle.close());
      }
    },

    /** Notes that another file has the name now, or none. */
    replaced(newSize: number): void {
      end = newSize;
      endsTorn = false;
    },
  };
}
