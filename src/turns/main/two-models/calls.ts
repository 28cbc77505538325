// The calls of one two-model turn: who is at work, who has answered, and what they have done to the world.
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import { ACCIONES_INCOMPLETAS, errorDeCorteExterno } from '../../../accounts/failures/external-kill.ts';
import { turnoCancelado } from '../../../agents/main/running-turns.ts';
import type { RunFailure, RunResult } from '../../../agents/records.ts';
import { messageOf } from '../../../base/answer.ts';
import type { Turn, TurnOutcome } from '../turn.ts';
import type { Round, Side } from './sides.ts';

export interface Calls {
  /** The side's reply, or a text that says why there is none. Never rejects. */
  ask(side: Side, round: Round, note: string): Promise<string>;
  /** The side's conclusion; empty when it failed. It can change nothing, so all that counts of it is a stop. */
  synthesise(side: Side, note: string): Promise<string>;
  hasOutput(side: Side): boolean;
  /** The names of the models that are at work or have answered: never of one that only failed. */
  involved(): string[];
  isStopped(): boolean;
  stopped(): TurnOutcome;
  /** The end of the turn with this text. Throws when the system cut a call and nobody has answered. */
  answered(text: string): TurnOutcome;
}

const NO_REPLY = '(sin respuesta)';

export const isUsable = (text: string): boolean => text !== '' && !/^\((?:error de |sin respuesta\)$)/i.test(text);

const outputOf = ({ text = '', error }: RunResult): string => (error ? '' : text.trim());

/** `resumed`: the turn was cut earlier, and may have acted then. */
export function createCalls(turn: Turn, sides: readonly Side[], resumed: boolean): Calls {
  const pending = new Set<Side>();
  const withOutput = new Set<Side>();
  const actions = new Set<string>();
  const notDone = new Set<string>();
  let hadAction = resumed;
  /** Whether a run may have acted; also true of one that was cut before it could tell. */
  let unsafe = false;
  let cut = false;
  /** Whether a run was stopped: ending all runs leaves no stop mark. */
  let aborted = false;

  const involved = () => sides.filter((side) => pending.has(side) || withOutput.has(side)).map(({ name }) => name);
  const tellInvolved = () => turn.onProgress({ tokens: 0, models: involved() });
  const effects = () => ({ gptRan: true, hadAction, ...((hadAction || unsafe) && { safeToReplay: false }) });

  function actionsDone(): string[] {
    // The mark closes the joined list too.
    if (actions.delete(ACCIONES_INCOMPLETAS)) actions.add(ACCIONES_INCOMPLETAS);
    return [...actions];
  }

  async function resultOf(side: Side, round: Round, note: string): Promise<RunResult> {
    try {
      const result = await side.run(round, note);
      aborted ||= !!result.aborted;
      return result;
    } catch (failure) {
      return { ...(failure as RunFailure), error: messageOf(failure) };
    }
  }

  function record(result: RunResult): void {
    for (const action of result.actions ?? []) actions.add(action);
    for (const action of result.notDone ?? []) notDone.add(action);
    hadAction ||= !!result.hadAction || actions.size > 0;
    unsafe ||= result.safeToReplay === false;
    cut ||= !!result.externalKill;
  }

  return {
    async ask(side, round, note) {
      pending.add(side);
      tellInvolved();
      const result = await resultOf(side, round, note);
      const output = outputOf(result);
      record(result);
      if (output) withOutput.add(side);
      pending.delete(side);
      tellInvolved();
      // As a reply, a failure goes past the masking of failed turns: into the chat, and to the other house.
      return result.error
        ? `(error de ${side.house}: ${sanitizeProviderDiagnostic(result.error)})`
        : output || NO_REPLY;
    },
    synthesise: async (side, note) => outputOf(await resultOf(side, 'synthesis', note)),
    hasOutput: (side) => withOutput.has(side),
    involved,
    isStopped: () => aborted || turnoCancelado(turn.reqId),
    stopped: () => ({ text: '', tokens: 0, aborted: true, actions: actionsDone(), ...effects() }),
    answered(text) {
      if (cut && withOutput.size === 0) throw Object.assign(errorDeCorteExterno(null, actionsDone()), { hadAction });
      return { text, tokens: 0, ...(notDone.size > 0 && { notDone: [...notDone] }), ...effects() };
    },
  };
}
