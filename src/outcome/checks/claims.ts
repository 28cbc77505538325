// What a reply claims to have done, held against what was really done.
import { phrase, WORD_END } from '../../base/prose.ts';
import { hasFailed } from '../line-text.ts';
import type { Evidence } from '../reply-outcome.ts';
import { ordersWork, wantsText } from './asked-words.ts';
import { claimsIn } from './claim-words.ts';

const _VERIFY = [
  {
    claim: 'hasChanged',
    evidence: phrase(`edit|writ|creat|renam|delet|command|ran${WORD_END}|run|execut|script|admin|_set`),
    /** Whatever a directive of the reply has changed in the application. */
    isBackedByDirectives: true,
    issue: 'claims code/file changes, but no edit/write/command action was verified this turn',
  },
  {
    claim: 'hasRun',
    /** A report or a log tells of a run as well. */
    evidence: /run|command|ran|execut|admin|search|test|build|deploy|install|result|report|\.log/i,
    isBackedByDirectives: false,
    issue: 'claims it ran/tested/built/deployed something, but no command action was verified this turn',
  },
] as const;

/** Actions that only brought words to another agent, or from one. They have changed nothing. */
const ONLY_WORDS = /^(?:(?:sent|queued|delivered) a message|leyó) /;

/**
 * How an action begins whose words tell what was done. Any other may be the very thing that the reply speaks of: a tool of
 * another program or house, a helper's work, or what no list holds.
 */
const TELLS_WHAT = phrase(
  `^\\s*(?:Reading|Searching|Planning|Editing|edited|Writing|Running|ran|used|Using a skill|Using AskUserQuestion)${WORD_END}`,
);

const hasSucceeded = (action: string) => !hasFailed(action);

/** What the reply says that it has done, and nothing shows. `asked`: the user's words that it answers. */
export function falseClaims(text: string, { actions, appActions, hasWorked }: Evidence, asked = ''): string[] {
  const byTools = actions.filter(hasSucceeded);
  if (byTools.some((action) => !TELLS_WHAT.test(action))) return [];
  const byDirectives = appActions.filter(hasSucceeded);
  const hasChanged = byDirectives.some((action) => !ONLY_WORDS.test(action));
  const done = [...byTools, ...byDirectives];
  const unbacked = _VERIFY.filter(
    ({ evidence, isBackedByDirectives }) =>
      !(isBackedByDirectives && hasChanged) && !done.some((action) => evidence.test(action)),
  );
  if (unbacked.length === 0) return [];
  const claims = claimsIn(text, asked);
  const issues = unbacked.filter(({ claim }) => claims[claim]).map(({ issue }) => issue);
  // Whoever was asked for no work tells of what was done before, or has written what the user will send.
  const isInWords = issues.length > 0 && (hasWorked ? !ordersWork(asked) : wantsText(asked));
  return isInWords ? [] : issues;
}
