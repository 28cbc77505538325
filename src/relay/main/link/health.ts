// Every call reaches the main process through the engine's page, so an engine whose page hangs serves nobody.
import type { Clock } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';

export interface Health {
  ping(): void;
  /** Any answer shows that the page lives. */
  pong(): void;
  /** The computer sleeps, or wakes: the silence was no fault of the page. */
  forgive(): void;
}

/** All times are monotonic: no change of the system's clock ends an engine and its agents. */
export function watchHealth(clock: Clock, fail: (isStillSo: () => boolean) => void): Health {
  /** Of the oldest ping without an answer. */
  let pingAt: number | undefined;
  let lookedAt = clock.monotonic();

  const isSilent = () => pingAt !== undefined && clock.monotonic() - pingAt > waits.pageSilence;

  function forgive(): void {
    pingAt = undefined;
  }

  clock.every(waits.healthLook, () => {
    const sinceLook = clock.monotonic() - lookedAt;
    lookedAt = clock.monotonic();
    if (sinceLook > waits.frozen) forgive();
    else if (isSilent()) fail(isSilent);
  });

  return {
    ping() {
      pingAt ??= clock.monotonic();
    },
    pong: forgive,
    forgive,
  };
}
