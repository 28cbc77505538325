import { turnoCancelado, waitUnlessStopped } from '../../../agents/main/running-turns.ts';
import type { RunEffects } from '../../../agents/records.ts';
import type { Turn, TurnOutcome } from '../turn.ts';
import { didSomething } from './series.ts';

/** What it throws only unwinds the steps: the loop sees the stop's mark and answers `stoppedOutcome`. */
export function endIfStopped({ reqId }: Turn): void {
  if (turnoCancelado(reqId)) throw Object.assign(new Error('stopped'), { safeToReplay: true, zuvParado: true });
}

/** A stop ends the wait at once. The work goes on unheard, and its scope by then refuses any lease. */
export async function unlessStopped<T>(turn: Turn, work: () => Promise<T>): Promise<T> {
  endIfStopped(turn);
  const running = work();
  await waitUnlessStopped(turn.reqId, running);
  endIfStopped(turn);
  return running;
}

export function stoppedOutcome({ model }: Turn, effects: RunEffects): TurnOutcome {
  const { actions = [] } = effects;
  return { text: '', tokens: 0, model, aborted: true, actions, safeToReplay: !didSomething(effects) };
}
