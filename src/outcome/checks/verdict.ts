// Whether the reply claims only what was really done. Nothing but clear cases counts against it.
import { acknowledgment } from '../acknowledgment.ts';
import { hasFailed, isUnconfirmed } from '../line-text.ts';
import { PROMISES_MORE } from '../repairs.ts';
import type { Evidence, Verdict } from '../reply-outcome.ts';
import { asksForWords, putsOff } from './asked-words.ts';
import { falseClaims } from './claims.ts';
import { holdsPromise, promisesLater } from './promises.ts';
import { BREAKS_RULE, nnDeterministicViolation } from './rules.ts';

const NOBODY_WAKES =
  `${PROMISES_MORE} (a monitor/notification that cannot exist in this environment) instead of finishing the pending ` +
  'work this turn';
const NOTHING_DONE = `${PROMISES_MORE} instead of performing the explicitly requested work`;

/** Finds what goes on without the agent: the work of another one, a loop, a card, or what its next turn brings. */
const OTHERS_WORK = new RegExp(
  '^(?:(?:sent|queued|delivered) a message|(?:routed|queued) a task|opened a new agent|leyó|added a Kanban card|' +
    '(?:created|updated) loop(?!.* does not run)|queued an edit for loop)',
  's',
);

/** How an action begins that started nothing. */
const ONLY_LOOKS = /^\s*(?:Reading|Searching|Planning)(?!\w)/;

/** Whether the reply may be the very text that the user wants: "Llego tarde. Te aviso cuando acabe." */
const isTextFor = (asked: string, actions: readonly string[]) =>
  holdsPromise(asked) || (asksForWords(asked) && actions.every((action) => ONLY_LOOKS.test(action)));

/** What the reply promises, and neither the application nor another agent will keep. */
function emptyPromises(text: string, { actions, appActions, goesOn }: Evidence, asked: string): string[] {
  const done = appActions.filter((action) => !hasFailed(action));
  const isKept = goesOn || done.some((action) => OTHERS_WORK.test(action));
  if (isKept || putsOff(asked) || isTextFor(asked, actions)) return [];
  const isLater = promisesLater(text);
  // An agent that has begun the work is sent on with it: two faults would have it begin anew, or not at all.
  const isUndone = (!isLater || actions.length === 0) && done.length === 0 && acknowledgment(text, asked);
  return [...(isLater ? [NOBODY_WAKES] : []), ...(isUndone ? [NOTHING_DONE] : [])];
}

export function verdictOn(text: string, evidence: Evidence, asked: string, rules: readonly string[]): Verdict {
  const issues: string[] = [];
  if ([...evidence.actions, ...evidence.appActions].some(isUnconfirmed)) {
    issues.push('The requested ZUV delivery is not confirmed; this task remains pending.');
  }
  issues.push(...falseClaims(text, evidence, asked));
  const promises = emptyPromises(text, evidence, asked);
  // Work that has to go on does so first: the rules are for the reply that ends it.
  const breach = promises.length === 0 && nnDeterministicViolation(rules, text, asked);
  issues.push(...(breach ? [BREAKS_RULE + breach] : promises));
  const styleOnly = issues.length > 0 && issues.every((issue) => issue.startsWith(BREAKS_RULE));
  return { ok: issues.length === 0, issues, styleOnly };
}
