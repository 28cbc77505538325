// When a failed lease is worth asking for again, and how long to wait for it.
import { type Clock, pause } from '../../../base/clock.ts';
import { recordOf } from '../../../base/json.ts';
import { isTransportError } from '../../failures/quota.ts';
import { waits } from '../../waits.ts';

/** Whether the user has stopped the turn. */
export type StopCheck = () => boolean;

const STOP_CHECK_MS = 250;

export const isTransient = (failure: unknown): boolean => !!recordOf(failure).transitorio || isTransportError(failure);

/** The wait before each further request for the same account. */
export const retryWaits = (): number[] => [1, 2, 4, 8].map((times) => times * waits.accountRetry);

/** Waits, but ends early at a stop. Ask `stopped` afterwards. */
export async function pauseUnlessStopped(clock: Clock, ms: number, stopped: StopCheck): Promise<void> {
  for (let left = ms; left > 0 && !stopped(); left -= STOP_CHECK_MS) await pause(clock, Math.min(left, STOP_CHECK_MS));
}
