import { textOf } from '../base/json.ts';
import { APP_NAME } from '../base/product.ts';
import { _trimWords, WORD_END } from '../base/prose.ts';

export interface LineText {
  short: string;
  /** Every action; empty when there was none. */
  full: string;
}

/**
 * Parts what an agent is told of an action from what its user reads. Both are stored as one text. No name that somebody
 * has given to a chat can pass for it: names are told without tabs.
 */
const USER_READS = '\tEl usuario lee: ';

/** An action of which the user reads something else than his agent, with what he can do. */
export const toldAs = (action: string, told: string) => `${action}${USER_READS}${told}`;

/** What the user reads of an action. */
function shownOf(action: string): string {
  const at = action.indexOf(USER_READS);
  return at < 0 ? action : `⚠ ${action.slice(at + USER_READS.length)}`;
}

/** What the user has to know of these actions: that something failed, or has yet to wait for him. */
export const warningsIn = (actions: readonly string[]) => [
  ...new Set(actions.map(shownOf).filter((action) => action.includes('⚠'))),
];

/** Whether a directive failed, by the text of what it did. */
export const hasFailed = (action: string) => action.trimStart().startsWith('⚠');

/** Begins what is told of a message that may or may not have reached the manager's chat. */
export const UNCONFIRMED = '⚠ ZUV delivery unconfirmed:';

export const isUnconfirmed = (action: string) => action.trimStart().startsWith(UNCONFIRMED);

/** Actions, as notes to the agent list them. */
export const listed = (actions: readonly string[]) => actions.join('; ') || 'none';

/** What the agent's program could not do, told like a directive that failed. Such a directive is told already. */
export const toldAsFailed = (notDone: readonly string[] = []) =>
  [...new Set(notDone)].map((what) =>
    hasFailed(what) ? what : toldAs(`⚠ ${what}`, `Sin terminar: ${what}. Pregúntame el motivo.`),
  );

/** The words of a turn's done line; nothing for a turn without summary and actions. */
export function lineTextOf(actions: string[] | undefined, summary: string | undefined): LineText | undefined {
  const done = Array.isArray(actions) ? [...new Set(actions.filter(textOf).map(shownOf))] : [];
  const [first] = done;
  if (!first) return textOf(summary) ? { short: textOf(summary), full: '' } : undefined;
  const full = `${APP_NAME}: ${done.join('; ')}`;
  // What failed must not hide behind what did not: an agent sums up before it knows how its directives end. And a reason
  // that is cut short tells nobody what to do.
  const warnings = warningsIn(done);
  if (textOf(summary)) return { short: [summary, ...warnings].join(' · '), full };
  const brief = done.length === 1 ? _trimWords(first, 9) : `${_trimWords(first, 6)} +${done.length - 1} more`;
  return { short: `${APP_NAME}: ${warnings.join(' · ') || brief}`, full };
}

/** The done line of a task that was left open for its user. */
export const LINEA_SIN_CERRAR = 'Para revisar — sin cerrar';

const REVIEW_REQUEST = new RegExp(`^(?:Para revisar|To review)${WORD_END}`, 'u');

/** The line of a parked card, which only the user may accept. */
export const asksForReview = (text: string) => REVIEW_REQUEST.test(text);
