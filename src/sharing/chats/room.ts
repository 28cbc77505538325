// Anybody who knows this user's address can send him chats, and go on writing there. What he has never answered has one
// limit for all of it, or it would fill his memory until nothing starts any more.
import { KiB, MiB } from '../../base/sizes.ts';
import { _esAviso } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { ChatShareRecord, SharedMessage } from '../records.ts';
import type { PassPorts } from './ports.ts';

const UNANSWERED_MAX = 128 * MiB;
/** What a chat takes also when it says nothing. */
const OF_A_CHAT = 16 * KiB;

export function hasRoom({ book, chats }: Pick<PassPorts, 'book' | 'chats'>): boolean {
  // What was deleted on another computer is still in the book, and the user could neither answer it nor delete it again.
  const here = book.all().filter(([convId, { unanswered }]) => unanswered && chats.titleOf(convId) !== undefined);
  return here.reduce((sum, [, { unanswered = 0 }]) => sum + unanswered, 0) < UNANSWERED_MAX;
}

/** How much is unanswered with what has just come. */
export function unansweredWith(
  messages: readonly SharedMessage[],
  { unanswered = OF_A_CHAT }: Pick<ChatShareRecord, 'unanswered'> = {},
): number {
  return messages.reduce((sum, { content, text = '' }) => sum + content.length + text.length, unanswered);
}

export const isAnswered = (history: readonly ChatMessage[]) =>
  history.some((message) => !message._shared && !_esAviso(message));
