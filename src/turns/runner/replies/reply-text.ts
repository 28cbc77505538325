// What the words of a reply say of it, and the words of the user that it answers.
import { type MaybeText, phrase, WORD_END, WORD_START, wholeWords } from '../../../base/prose.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { request } from '../../../outcome/user-waits.ts';
import { replaceOutsideCode, visible } from '../../../outcome/visible.ts';
import { taskOf } from '../../transcript.ts';

/** What Codex's driver answers for an agent that ended without a word. */
const NO_WORDS = /^\s*\(no response\)\s*$/;

/** The agent's own words. */
export const saidBy = (text: string) => (NO_WORDS.test(text) ? '' : text);

/** Whether the text answers anything. A tick or an emoji alone does not. */
export const hasRealContent = (text: MaybeText) => /[\p{L}\p{N}]/u.test(visible(text));

/** The user's latest words, whatever notes have followed them. */
export function lastUserText(history: readonly ChatMessage[]): string {
  const asked = taskOf(history);
  return asked?.text || asked?.content || '';
}

/** Finds a question to the user. One with several lines or an "@", such as an address, is never a wait. */
const QUESTION = /@@ZUV:await_user:(?:\[\w+\]:)?((?:[^@]|@(?!@))+)@@(?!ZUV:)/g;

/**
 * Leaves only the words of questions that hold no task: they are still for the user to read. `keepWaits` leaves those
 * that may hold one as they are.
 */
export const withQuestions = (text: string, keepWaits = false) =>
  replaceOutsideCode(text, QUESTION, (directive, question = '') =>
    keepWaits && request(directive).length > 0 ? directive : question,
  );

const CUT = phrase(
  [
    'connection closed mid-response',
    'the response above may be incomplete',
    'la respuesta anterior puede estar incompleta',
    'respuesta (?:cortada|truncada) a mitad',
  ].join('|'),
);

/** Whether the provider cut the reply. The agent's program notes that in the text. */
export const isTruncatedReply = (text: string) => CUT.test(text);

const REVIEWER = '(?:chat)?gpt|codex';
const CLAIMS = phrase(
  `${WORD_START}(?:${[
    'codex(?:\\s+|-)?review',
    '(?:second|independent)\\s+reviewer',
    `reviewed\\s+by\\s+(?:${REVIEWER})`,
    `(?:${REVIEWER})\\s+(?:review|approved|checked|verified|sign-?off)`,
    'a\\s+reviewer\\s+(?:checked|approved|reviewed|verified)',
    'reviewed\\s+(?:the\\s+)?(?:changes|diff|plan|code|build)',
  ].join('|')})|🤝\\s*Reviews`,
);

/** What a "no" speaks of that denies no review: only one that ran finds no issues. */
const FINDINGS = '(?:\\s+(?!by|due|por)\\p{L}+){0,2}\\s+(?:issue|error|problem|objection|fallo|objeci)';
/** In front of a review, these deny or offer it: an agent may say that it ran none, as the user's rules want. */
const NO_CLAIM = wholeWords(
  `(?:no|not|never|without|cannot|can|could|should|want|if|\\w+n['’]t|nunca|sin|puedo|quieres|si)(?!${FINDINGS})`,
);
/** Behind a review, as in "`codex-review` is not installed", or the end of a question. */
const DENIED = phrase(
  `^[*\`]*\\s+(?:no|(?:\\w+\\s+)?(?:not|cannot)|\\w+n['’]t|failed|falló|ha fallado)${WORD_END}(?!${FINDINGS})|\\?$`,
);
/** Between two sentences, or in front of an entry of a list. */
const NEXT = /(?<=[.!?])\s|\n(?=\s*[-*•] )/;

function claimsIn(sentence: string): boolean {
  const claim = CLAIMS.exec(sentence);
  if (!claim) return false;
  const end = claim.index + claim[0].length;
  return !NO_CLAIM.test(sentence.slice(0, claim.index)) && !DENIED.test(sentence.slice(end));
}

/** The reply says that another model has reviewed the work. */
export const claimsReview = (text: string) => text.split(NEXT).some(claimsIn);
