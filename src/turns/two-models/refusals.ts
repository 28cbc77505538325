// The words by which a user refuses ChatGPT. All are for a text in lower case, and no pattern scans the same stretch from
// more than one start.
import { anyOf } from './orders.ts';

const whole = (list: string) => `\\b${anyOf(list)}\\b`;

const BLANK = '[^\\S\\n]';

const ORDER =
  'use, usa, utiliza, utilices, emplea, consult, consulta, ask, pregunta, run, corre, ejecuta, haz, quiero, dame, give, pon';
const CLAUDE = 'claude, anthropic, opus, sonnet, fable';
const OPENAI = 'chatgpt, openai, gpt, codex';
/** The names of ChatGPT. "gpt" with a hyphen is as likely the name of a file. */
const GPT = 'chatgpt, openai, gpt(?!-), codex';
const ONLY = 'only, solo, sólo, solamente, únicamente';
const NO = whole('no, nunca, never');

const CLAUSE_ENDS = '.!?\n,;:—–';
const GPT_NAME = new RegExp(whole(GPT), 'g');

/** What follows a negation that includes: "not only", "no dudes en". */
const INCLUSIVE = anyOf(
  `${ONLY}, unicamente, just, hesitates?, hesite, dudes?, dudéis, dudeis, temas, worry, be afraid, tengas miedo`,
);
const NEGATION = whole(
  "no, sin, nada de, ni, evita\\w*, evít\\w*, nunca, never, don['‘’ʼ′]?t, donot, avoid, without, not",
);

/** Its groups: a negation, a name of Claude, an affirmative verb. Without any, a name of the GPT side. */
const CLAUSE_WORDS = new RegExp(
  [`(${NEGATION}(?!${BLANK}+${INCLUSIVE}\\b))`, `(${whole(CLAUDE)})`, `(${whole(ORDER)})`, whole(GPT)].join('|'),
  'g',
);

/**
 * "ChatGPT no", or "ChatGPT? No, Claude only". After another mark a bare "no" may begin anything: "ChatGPT. No need to…",
 * "ChatGPT, no Claude".
 */
const REJECTED = new RegExp(
  `${whole(OPENAI)}(?:${BLANK}+${NO}|` +
    `${BLANK}*[?!.,;:—–]+(?:(?<=\\?)${BLANK}*${NO}|${BLANK}*${NO}${BLANK}*,)[ \\t,]*${anyOf(`${CLAUDE}, ${ONLY}`)}\\b)`,
);

/** Looks at each clause that names ChatGPT, once, and at no other. */
function someClause(text: string, holds: (clause: string) => boolean): boolean {
  const search = new RegExp(GPT_NAME);
  for (let found = search.exec(text); found; found = search.exec(text)) {
    let start = found.index;
    let end = search.lastIndex;
    while (start > 0 && !CLAUSE_ENDS.includes(text.charAt(start - 1))) start--;
    while (end < text.length && !CLAUSE_ENDS.includes(text.charAt(end))) end++;
    if (holds(text.slice(start, end))) return true;
    search.lastIndex = end;
  }
  return false;
}

/** A negation reaches to the end of its clause, unless it fell on Claude and a new order has begun since. */
function isNegated(clause: string): boolean {
  let negation: 'none' | 'open' | 'onClaude' = 'none';
  for (const [, negates, namesClaude, orders] of clause.matchAll(CLAUSE_WORDS)) {
    if (negates) negation = 'open';
    else if (negation === 'none') continue;
    else if (namesClaude) negation = 'onClaude';
    else if (!orders) return true;
    else if (negation === 'onClaude') negation = 'none';
  }
  return false;
}

/** Whether the text, in lower case, refuses ChatGPT. */
export const refusesGpt = (text: string): boolean => REJECTED.test(text) || someClause(text, isNegated);
