// What a turn's ending means for the user, and whether it may be repeated.
import { providerFailureMessage } from '../../../../accounts/failures/diagnostic.ts';
import { errorDeCorteExterno } from '../../../../accounts/failures/external-kill.ts';
import { numberOf, recordOf, textOf } from '../../../../base/json.ts';
import type { RunResult } from '../../../records.ts';
import type { GrokTurnResult } from './parts.ts';

const REFUSED_SESSION =
  /\b401\b\W{0,3}unauthori[sz]ed|unauthori[sz]ed\W{0,3}401\b|\b(?:status(?: code)?|http)\W{0,3}401\b/i;
/** A tool's 401 concerns that tool. */
const OF_A_TOOL = /\bmcp(?:\b|_)|tool call/i;

export const grokSinSesion = (error: string): boolean => REFUSED_SESSION.test(error) && !OF_A_TOOL.test(error);

export const stopped = (readOnly: boolean, actions: string[] = []): RunResult => ({
  text: '',
  tokens: 0,
  aborted: true,
  actions,
  hadAction: !readOnly,
  safeToReplay: readOnly,
});

export function answered({ text = '', tokens = 0, actions = [], hadAction = false }: GrokTurnResult): RunResult {
  if (text.trim()) return { text: text.trim(), tokens, actions, hadAction };
  return { text: '', tokens, error: 'Grok returned an empty response.', actions, hadAction, safeToReplay: !hadAction };
}

/** The result of a failed run. One that may change things counts as acted, unless it is proven that it did nothing. */
export function failed(failure: unknown, readOnly: boolean): RunResult {
  const { text, tokens, code, signal, hadAction, safeToReplay, ...gathered } = recordOf(failure);
  const actions = Array.isArray(gathered.actions) ? gathered.actions.map(String) : [];
  const wasKilled = !!signal || code === null;
  const hasActed = hadAction === true || actions.length > 0;
  const isHarmless = readOnly || (safeToReplay === true && !wasKilled);
  return {
    text: textOf(text),
    tokens: numberOf(tokens),
    error: wasKilled ? errorDeCorteExterno(textOf(signal) || null).message : providerFailureMessage(failure, 'Grok'),
    ...(wasKilled && { externalKill: true }),
    actions,
    hadAction: hasActed || !isHarmless,
    safeToReplay: isHarmless && !hasActed && safeToReplay !== false,
  };
}
