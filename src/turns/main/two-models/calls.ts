// The calls of one two-model turn: who is at work, who has answered, and what was done to the world.
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import { ACCIONES_INCOMPLETAS, errorDeCorteExterno } from '../../../accounts/failures/external-kill.ts';
import { quotaRotationAllowed } from '../../../accounts/failures/quota.ts';
import { esFalloDeSesion } from '../../../accounts/failures/session.ts';
import { subscriptionProviderIsActive } from '../../../accounts/main/turn-scope.ts';
import { providerForModel } from '../../../accounts/providers.ts';
import { turnoCancelado } from '../../../agents/main/running-turns.ts';
import type { RunFailure, RunResult } from '../../../agents/records.ts';
import { messageOf } from '../../../base/answer.ts';
import { withoutDirectives } from '../../../outcome/marks.ts';
import { hasActed, type Turn, type TurnFailure, type TurnOutcome, turnFailure } from '../turn.ts';
import type { Round, Side } from './sides.ts';

export interface Calls {
  /** The side's reply, or a text that says why there is none. Never rejects. */
  ask(side: Side, round: Round, note: string): Promise<string>;
  /** Ends the side's call: nobody reads what it has said. */
  dismiss(side: Side): void;
  /** The side's conclusion; empty when it failed. It can change nothing, so all that counts of it is a stop. */
  synthesise(side: Side, note: string): Promise<string>;
  hasOutput(side: Side): boolean;
  /** Whether the acting side has failed with nothing said or done, so that another one can do it all. */
  couldNotBegin(side: Side): boolean;
  /** A failure ends the turn, whatever is still said. */
  isLost(): boolean;
  /** Why the side's last call failed; empty when it did not. */
  errorOf(side: Side): string;
  /** The names of the models that are at work or have answered: never of one that only failed. */
  involved(): string[];
  /** What the acting side has done so far. */
  actionsDone(): string[];
  /**
   * The end of a stopped turn. Whoever answered, it throws when the acting side has left its task half done, or when another
   * account can still begin it.
   */
  ended(): TurnOutcome | undefined;
  /** Throws when all have failed. */
  answered(text: string): TurnOutcome;
}

export const PROVIDERS = { Claude: 'claude', ChatGPT: 'codex' } as const;
const NO_REPLY = '(sin respuesta)';

/** Claude's model first. */
export const namesOf = (sides: readonly Side[]): string[] =>
  (['Claude', 'ChatGPT'] as const).flatMap((house) => sides.find((side) => side.house === house)?.name ?? []);

export const isUsable = (text: string): boolean => text !== '' && !/^\((?:error de |sin respuesta\)$)/i.test(text);

const outputOf = ({ text = '', error }: RunResult): string => (error ? '' : text.trim());

/** `resumed`: the turn was cut earlier, and may have acted then. */
export function createCalls(turn: Turn, resumed: boolean): Calls {
  const pending = new Set<Side>();
  const withOutput = new Set<Side>();
  const dismissed = new Set<Side>();
  /** How each side's last call failed. */
  const failures = new Map<Side, RunResult>();
  const actions = new Set<string>();
  const notDone = new Set<string>();
  let hadAction = resumed;
  let refusedLast: boolean | undefined;
  /** The acting side has failed, and may have left its task half done. */
  let isCut = false;
  /** Whether a run was stopped: ending all runs leaves no stop mark. */
  let aborted = false;
  let gptRan = false;

  const involved = () => namesOf([...pending, ...withOutput]);
  const tellInvolved = () => turn.onProgress({ tokens: 0, models: involved() });
  const effects = () => ({
    actions: actionsDone(),
    ...(gptRan && { gptRan }),
    hadAction,
    ...((hadAction || isCut) && { safeToReplay: false }),
  });

  // As a reply, a failure goes past the masking of failed turns: into the chat, and to the other house.
  const errorOf = (side: Side) => sanitizeProviderDiagnostic(failures.get(side)?.error ?? '');

  function actionsDone(): string[] {
    // The mark closes the joined list too.
    if (actions.delete(ACCIONES_INCOMPLETAS)) actions.add(ACCIONES_INCOMPLETAS);
    return [...actions];
  }

  async function resultOf(side: Side, round: Round, note: string): Promise<RunResult> {
    try {
      const result = await side.run(round, note);
      aborted ||= !!result.aborted && !dismissed.has(side);
      return result;
    } catch (failure) {
      return { ...(failure as RunFailure), error: messageOf(failure) };
    }
  }

  function record(result: RunResult): void {
    for (const action of result.actions ?? []) actions.add(action);
    for (const action of result.notDone ?? []) notDone.add(action);
    refusedLast = result.refusedLast;
    hadAction ||= hasActed(result);
    isCut ||= !!result.error && (hasActed(result) || !!result.externalKill);
  }

  const isOwn = ({ house }: Side) => PROVIDERS[house] === providerForModel(turn.model);

  /** The failure of the turn. What another house says of its account tells nothing of the turn's own. */
  function failureOf(side: Side, { text: _text, error = '', ...details }: RunResult): TurnFailure {
    const safeToReplay = !(hadAction || isCut);
    const flags = { actions: actionsDone(), hadAction, safeToReplay };
    if (details.externalKill) return Object.assign(errorDeCorteExterno(null), flags);
    if (isOwn(side)) return turnFailure(error, { ...details, sesionCaida: details.authError === true, ...flags });
    // The application waits for no limit but that of the turn's own house.
    const { offline } = details;
    const told = { providerDiagnostic: '', offline, ...(safeToReplay && !offline && { lasting: true }) };
    return turnFailure(`${side.house}: ${error}`, { ...told, ...flags });
  }

  /** Whether another account, or a renewed session, can still do what the side could not begin. */
  function mayBeMended(side: Side, failure: TurnFailure): boolean {
    if (withOutput.has(side) || !isOwn(side) || !subscriptionProviderIsActive(PROVIDERS[side.house])) return false;
    const { sesionCaida, providerDiagnostic, providerStatus } = failure;
    return sesionCaida || esFalloDeSesion(providerDiagnostic, providerStatus) || quotaRotationAllowed(failure);
  }

  const failed = () => [...failures].map(([side, result]) => ({ side, thrown: failureOf(side, result) }));

  /** The failure that ends the turn, whoever else has answered. */
  function loss(): TurnFailure | undefined {
    const acting = failed().findLast(({ side }) => side.acts);
    return acting && (isCut || mayBeMended(acting.side, acting.thrown)) ? acting.thrown : undefined;
  }

  return {
    async ask(side, round, note) {
      pending.add(side);
      gptRan ||= side.house === 'ChatGPT';
      tellInvolved();
      const result = await resultOf(side, round, note);
      if (side.acts) record(result);
      // Nobody carries out what the other side orders, nor does the acting one take it for its own.
      const output = side.acts ? outputOf(result) : withoutDirectives(outputOf(result)).trim();
      if (output && !dismissed.has(side)) withOutput.add(side);
      pending.delete(side);
      tellInvolved();
      if (result.error) failures.set(side, result);
      else failures.delete(side);
      return result.error ? `(error de ${side.house}: ${errorOf(side)})` : output || NO_REPLY;
    },
    dismiss(side) {
      dismissed.add(side);
      withOutput.delete(side);
      side.end();
    },
    synthesise: async (side, note) => outputOf(await resultOf(side, 'synthesis', note)),
    isLost: () => loss() !== undefined,
    hasOutput: (side) => withOutput.has(side),
    couldNotBegin: (side) => failures.has(side) && !(withOutput.has(side) || hadAction || isCut),
    errorOf,
    involved,
    actionsDone,
    ended() {
      if (aborted || turnoCancelado(turn.reqId)) return { text: '', tokens: 0, aborted: true, ...effects() };
      const thrown = loss();
      if (thrown) throw thrown;
      return undefined;
    },
    answered(text) {
      const [first, ...others] = withOutput.size > 0 ? [] : failed();
      if (first) throw (others.find(({ side }) => isOwn(side)) ?? first).thrown;
      return {
        text,
        tokens: 0,
        ...effects(),
        ...(notDone.size > 0 && { notDone: [...notDone] }),
        ...(refusedLast && { refusedLast }),
      };
    },
  };
}
