// The user answers a question with one of his own, and the agent ends on a question again. That one stands then, also when
// the agent forgets to say so: else it would be sent back to finish, and had to guess.
import type { ChatHost } from '../../conversations/live/host.ts';
import { directiveNames } from '../directive-names.ts';
import { drives } from '../tasks/kinds.ts';
import { asks } from '../tasks/replies.ts';
import { request } from '../user-waits.ts';
import { visible } from '../visible.ts';

const isQuestion = (text: string) => text.trim().endsWith('?');

/** The reply, with the question on which it ends for the open cards of its turn. */
export function askedAgain(reply: string, { panel, history }: ChatHost): string {
  // Once a note has had the turn go on, it no longer answers the user.
  const word = history().findLast(drives);
  if (!word?._waitReplyApplied || !asks(word) || !panel._turnTaskCards?.size) return reply;
  if (request(reply).length > 0 || directiveNames(reply).size > 0) return reply;
  const question = visible(reply).split('\n').at(-1) ?? '';
  if (!isQuestion(question)) return reply;
  const asking = `${reply.replace(question, '')}\n@@ZUV:await_user:${question}@@`;
  // One such as "¿Cuál?" says too little on a card: its agent is sent back for the whole.
  return request(asking).length > 0 ? asking : reply;
}
