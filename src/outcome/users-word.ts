import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { drives } from './tasks/kinds.ts';

/**
 * The user's word for which the chat works, also when its reply was sent back, or taken up after a restart. Nothing when a
 * card, another agent or the application has begun the turn.
 */
export function usersWord({ history }: Pick<ChatHost, 'history'>): ChatMessage | undefined {
  const begun = history().findLast((message) => drives(message) && (!message._hidden || message._paraTarjetas));
  return begun?._hidden || begun?._automatic ? undefined : begun;
}
