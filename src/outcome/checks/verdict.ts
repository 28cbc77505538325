// Whether the reply claims only what was really done. Nothing but clear cases counts against it.
import { ACCIONES_INCOMPLETAS } from '../../accounts/failures/external-kill.ts';
import { phrase, WORD_END, wholeWords } from '../../base/prose.ts';
import { acknowledgment } from '../acknowledgment.ts';
import { hasFailed, isUnconfirmed } from '../line-text.ts';
import { PROMISES_MORE } from '../repairs.ts';
import type { Verdict } from '../reply-outcome.ts';
import { protocolText } from '../visible.ts';
import { BREAKS_RULE, nnDeterministicViolation } from './rules.ts';

const I_HAVE = "I(?:['’]ve|\\s+have)?\\s+(?:just\\s+)?";

const _VERIFY = [
  {
    claim: wholeWords(
      `${I_HAVE}(?:edited|modified|updated|wrote|created|added|changed|fixed|refactored|implemented|removed|deleted|` +
        'renamed)|(?:edited|created|updated|added|changed|fixed|implemented|refactored)\\s+(?:the\\s+)?(?:files?|code|' +
        'function|component|method|class|config|line|css|style)',
    ),
    evidence: phrase(`edit|writ|creat|renam|delet|command|ran${WORD_END}|run|execut|script|admin`),
    /** Whatever a directive of the reply has changed in the application. */
    isBackedByDirectives: true,
    issue: 'claims code/file changes, but no edit/write/command action was verified this turn',
  },
  {
    claim: wholeWords(
      `${I_HAVE}(?:ran|run|executed|tested|built|compiled|installed|deployed|pushed|launched)|tests?\\s+(?:now\\s+)?` +
        '(?:pass|passed|are\\s+passing|green|succeed|succeeded)|pushed\\s+to\\s+(?:live|prod|production)|build\\s+' +
        '(?:passes|passed|succeeded)|deployed',
    ),
    evidence: /run|command|ran|execut|admin|search|test|build|deploy|install/i,
    isBackedByDirectives: false,
    issue: 'claims it ran/tested/built/deployed something, but no command action was verified this turn',
  },
];

/** Actions that only brought words to another agent, or from one. They have changed nothing. */
const ONLY_WORDS = /^(?:(?:sent|queued|delivered) a message|leyó) /;

/**
 * A sentence with one of these claims nothing that only a tool can do in this turn. Agents are told to call earlier work
 * earlier. "The crash that you saw earlier" is no work.
 */
const NO_CLAIM = wholeWords(
  [
    "could(?:n['’]?t|\\s+not)|can['’]?t|cannot|unable|won['’]?t|will\\s+not|would|should",
    "(?:did|do|does|was|have|has|had)(?:\\s?n['’]?t|\\s+not)",
    "I['’]?ll|I\\s+will|you\\s+(?:can|should|could|need)|need\\s+to|planning\\s+to|about\\s+to",
    'not\\s+(?:yet|able|possible)|no\\s+changes|instead\\s+of',
    '(?<!the\\s|you\\s\\w+\\s|(?:reported|mentioned|described)\\s)(?:earlier|yesterday)',
    '(?:previous|last)\\s+(?:turn|reply|answer)',
  ].join('|'),
);

/** Texts that the reply itself holds, unless their sentence names a file. */
const WRITTEN_HERE = wholeWords(
  '(?:wrote|created)\\s+(?:\\S+\\s+){0,3}(?:poem|haiku|song|story|slogan|speech|letter|e-?mail|joke|list|plan|outline|' +
    'summary|translation|recipe|draft)s?(?!.{0,80}(?:\\w\\.\\w|\\sfiles?))',
  'g',
);

const LATER = phrase(
  [
    `let the (?:monitor|watcher|task)${WORD_END}|monitor (?:will )?(?:notify|ping|wake)|will notify me`,
    'i.?ll (?:stop polling|wait for|check back|report back|continue (?:once|when)|resume (?:once|when))',
    'te avisar[eé]|avisar[eé] cuando',
    'cuando (?:termine|acabe|est[eé] listo)[^.]{0,40}(?:retomo|contin[uú]o|aviso|vuelvo)',
  ].join('|'),
);
/** How much of a reply's end is searched for such a promise. */
const END_LENGTH = 300;

/**
 * Actions that do not show what was done: those that no list holds, tools of other programs, and commands that name
 * Codex, if only as a folder. It may be the very thing that the reply speaks of.
 */
const TELLS_LITTLE = [ACCIONES_INCOMPLETAS, 'Using mcp__', 'Consulting ChatGPT'];

interface Evidence {
  actions: readonly string[];
  appActions: readonly string[];
}

const hasSucceeded = (action: string) => !hasFailed(action);

function falseClaims(text: string, { actions, appActions }: Evidence): string[] {
  const byDirectives = appActions.filter(hasSucceeded);
  const done = [...actions.filter(hasSucceeded), ...byDirectives];
  if (done.some((action) => TELLS_LITTLE.some((label) => action.startsWith(label)))) return [];
  const hasChanged = byDirectives.some((action) => !ONLY_WORDS.test(action));
  const unbacked = _VERIFY.filter(
    ({ evidence, isBackedByDirectives }) =>
      !(isBackedByDirectives && hasChanged) && !done.some((action) => evidence.test(action)),
  );
  if (unbacked.length === 0) return [];
  const sentences = protocolText(text)
    .split(/(?<=[.!?\n])\s+/)
    .map((sentence) => sentence.replace(WRITTEN_HERE, ''));
  return unbacked
    .filter(({ claim }) => sentences.some((sentence) => claim.test(sentence) && !NO_CLAIM.test(sentence)))
    .map(({ issue }) => issue);
}

export function verdictOn(text: string, evidence: Evidence, asked: string, rules: readonly string[]): Verdict {
  const issues: string[] = [];
  if ([...evidence.actions, ...evidence.appActions].some(isUnconfirmed)) {
    issues.push('The requested ZUV delivery is not confirmed; this task remains pending.');
  }
  issues.push(...falseClaims(text, evidence));
  const promises: string[] = [];
  if (LATER.test(text.slice(-END_LENGTH))) {
    promises.push(
      `${PROMISES_MORE} (a monitor/notification that cannot exist in this environment) instead of finishing the pending ` +
        'work this turn',
    );
  }
  if (acknowledgment(text, asked)) {
    promises.push(`${PROMISES_MORE} instead of performing the explicitly requested work`);
  }
  // Work that has to go on does so first: the rules are for the reply that ends it.
  const breach = promises.length === 0 && nnDeterministicViolation(rules, text, asked);
  issues.push(...(breach ? [BREAKS_RULE + breach] : promises));
  const styleOnly = issues.length > 0 && issues.every((issue) => issue.startsWith(BREAKS_RULE));
  return { ok: issues.length === 0, issues, styleOnly };
}
