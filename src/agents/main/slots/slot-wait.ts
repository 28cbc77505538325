// A turn's way to its launch, as an entry of the registry: whatever it waits for, a stop or a quit ends it.
import { registerRun, removeRun, turnoCancelado, waitUnlessStopped } from '../running-turns.ts';

export interface SlotWait {
  /** Whether the turn was stopped, and must launch nothing. */
  isStopped(): boolean;
  /** Ends with `awaited`, or at once at a stop. */
  until(awaited: Promise<unknown> | undefined): Promise<void>;
  close(): void;
}

export function openSlotWait(reqId: string): SlotWait {
  const key = `${reqId || 'sin-id'}_cola`;
  // Ending all runs leaves no stop mark.
  let killed = false;
  let wake = () => {};
  const entry = {
    kill() {
      killed = true;
      wake();
    },
  };
  registerRun(key, entry);
  return {
    isStopped: () => killed || turnoCancelado(reqId),
    until(awaited) {
      const awaitedOrKilled = new Promise<void>((resolve, reject) => {
        wake = resolve;
        if (killed) wake();
        Promise.resolve(awaited).then(() => resolve(), reject);
      });
      return waitUnlessStopped(reqId, awaitedOrKilled);
    },
    close() {
      removeRun(key, entry);
    },
  };
}

/**
 * Waits, and answers whether the turn may go on: false as soon as it is stopped or all runs are ended. Nothing may be
 * launched then.
 */
export async function mayGoOnAfter(reqId: string | undefined, awaited: Promise<unknown>): Promise<boolean> {
  const wait = openSlotWait(reqId ?? '');
  try {
    await wait.until(awaited);
    return !wait.isStopped();
  } finally {
    wait.close();
  }
}
