// What the words of a reply say of it, and the words of the user that it answers.
import { type MaybeText, phrase, WORD_START } from '../../../base/prose.ts';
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

/** The reply says that another model has reviewed the work. */
export const claimsReview = (text: string) => CLAIMS.test(text);
