import { type Clock, within } from '../../../base/clock.ts';

/** Follows work of the page's own that an input has begun, such as the saving of a pasted file. */
export function createTracking(clock: Clock) {
  const pending = new Set<Promise<void>>();
  let failure: { reason: unknown } | undefined;

  async function drain(): Promise<true> {
    while (pending.size > 0) await Promise.all(pending);
    return true;
  }

  return {
    isIdle: () => pending.size === 0,

    track(work: Promise<unknown>): void {
      const done = work
        .then(
          () => {},
          (reason) => {
            failure = { reason };
          },
        )
        .finally(() => pending.delete(done));
      pending.add(done);
    },

    /** Waits until all of it is done, at most until `end` on the monotonic clock. */
    async settle(end: number): Promise<void> {
      if (!(await within(clock, end - clock.monotonic(), drain(), false))) {
        throw new Error('El adjunto todavía no tiene un guardado confirmado');
      }
      const failed = failure;
      failure = undefined;
      if (failed) throw failed.reason;
    },
  };
}
