// What a reply claims to have done, held against what was really done.
import { ACCIONES_INCOMPLETAS } from '../../accounts/failures/external-kill.ts';
import { phrase, WORD_END, wholeWords } from '../../base/prose.ts';
import { hasFailed } from '../line-text.ts';
import { protocolText } from '../visible.ts';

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

/**
 * Actions that do not show what was done: those that no list holds, tools of other programs, and commands that name
 * Codex, if only as a folder. It may be the very thing that the reply speaks of.
 */
const TELLS_LITTLE = [ACCIONES_INCOMPLETAS, 'Using mcp__', 'Consulting ChatGPT'];

export interface Evidence {
  actions: readonly string[];
  appActions: readonly string[];
}

const hasSucceeded = (action: string) => !hasFailed(action);

/** What the reply says that it has done, and nothing shows. */
export function falseClaims(text: string, { actions, appActions }: Evidence): string[] {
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
