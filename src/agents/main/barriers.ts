// While npm rewrites a CLI its files are missing for a moment, so no process of that house may start.
import type { CliHouse, Provider } from '../../accounts/records.ts';
import type { Clock } from '../../base/clock.ts';
import { waits } from '../waits.ts';

export interface Barrier {
  /** Lets this barrier's waiters go. A barrier that has taken its place stays up. Harmless the second time. */
  release(): void;
}

export interface EarlyBarrier extends Barrier {
  /** It went down by itself: turns are running again, so npm must not start. */
  expired: boolean;
}

const HOUSES: CliHouse[] = ['claude', 'codex', 'grok'];

const standing = new Map<CliHouse, Promise<void>>();

/**
 * Each house's barrier, which leaves the map before it completes. After waiting for one, look again: another may
 * have replaced it. Nothing may be awaited between the last look and the start of the child.
 */
export const _barreraCli: ReadonlyMap<Provider, Promise<void>> = standing;

/** Raises a barrier at once, in place of the house's current one, whose waiters go on waiting for that one. */
export function raiseBarrier(house: CliHouse): Barrier {
  let complete: () => void;
  const barrier = new Promise<void>((resolve) => {
    complete = resolve;
  });
  standing.set(house, barrier);
  return {
    release() {
      if (standing.get(house) === barrier) standing.delete(house);
      complete();
    },
  };
}

/** Keeps every house's CLI from starting, until the answered function is called. */
export function holdAllClis(): () => void {
  const barriers = HOUSES.map(raiseBarrier);
  return () => {
    for (const { release } of barriers) release();
  };
}

/** Raises a barrier for the time from the call of an update to its npm run. It cannot hold turns for ever. */
export function raiseEarlyBarrier(clock: Clock, house: CliHouse): EarlyBarrier {
  const barrier = raiseBarrier(house);
  const cancelExpiry = clock.after(waits.earlyBarrier, () => {
    early.expired = true;
    barrier.release();
  });
  const early: EarlyBarrier = {
    expired: false,
    release() {
      cancelExpiry();
      barrier.release();
    },
  };
  return early;
}
