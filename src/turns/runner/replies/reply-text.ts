import { type MaybeText, phrase } from '../../../base/prose.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { replaceOutsideCode, visible } from '../../../outcome/visible.ts';

/** A tick or an emoji alone is no answer. */
export const hasRealContent = (text: MaybeText) => /[\p{L}\p{N}]/u.test(visible(text));

/** The user's latest words, whatever notes have followed them. */
export function lastUserText(history: readonly ChatMessage[]): string {
  const order = history.findLast(({ role, _system, _hidden }) => role === 'user' && !_system && !_hidden);
  return order?.text || order?.content || '';
}

const QUESTION = /@@ZUV:await_user:(?:\[\w+\]:)?([^@\r\n]+)@@/g;

/** Questions that hold no task are still for the user to read. */
export const withQuestions = (text: string) => replaceOutsideCode(text, QUESTION, (_directive, question) => question);

const CUT = phrase(
  [
    'connection closed mid-response',
    'the response above may be incomplete',
    'la respuesta anterior puede estar incompleta',
    'respuesta (?:cortada|truncada) a mitad',
  ].join('|'),
);

/** The agent's program notes it in the text when the provider cut the reply. */
export const isTruncatedReply = (text: string) => CUT.test(text);
