import { turnoCancelado } from '../../../agents/main/running-turns.ts';
import { mayGoOnAfter } from '../../../agents/main/slots/slot-wait.ts';
import type { RunEffects } from '../../../agents/records.ts';
import { stopped, type Turn, type TurnOutcome } from '../turn.ts';
import { didSomething, type Series } from './series.ts';

export const isStopped = ({ turn, waitWasEnded }: Series): boolean => waitWasEnded || turnoCancelado(turn.reqId);

/**
 * Throws when the turn was stopped. That only unwinds the steps: the loop asks `isStopped` and answers
 * `stoppedOutcome`.
 */
export function endIfStopped(series: Series): void {
  if (isStopped(series)) throw Object.assign(new Error('stopped'), { safeToReplay: true, zuvParado: true });
}

/**
 * Waits for the work; a stop or a quit ends the wait at once. The work goes on unheard, and its scope by then refuses
 * any lease.
 */
export async function waitFor(series: Series, running: Promise<unknown>): Promise<void> {
  if (!(await mayGoOnAfter(series.turn.reqId, running))) series.waitWasEnded = true;
}

export async function unlessStopped<T>(series: Series, work: () => Promise<T>): Promise<T> {
  endIfStopped(series);
  const running = work();
  await waitFor(series, running);
  endIfStopped(series);
  return running;
}

export function stoppedOutcome({ model }: Turn, effects: RunEffects): TurnOutcome {
  return { ...stopped({ actions: effects.actions ?? [], safeToReplay: !didSomething(effects) }), model };
}
