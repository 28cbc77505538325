// Whose memory it is: a conversation's, or that of one agent at one task.
import type { ChatMessage } from '../../../conversations/records.ts';

type TaskMessage = Pick<ChatMessage, 'role' | 'ts' | '_hidden' | '_system' | '_shared'>;

/** The key of a conversation's memories. Turns without one share theirs. */
export const conversationKey = (convId: string | null | undefined): string => convId || 'sin-conv';

/** The task is the last message that the user sees of their own, so a hidden continuation does not start a new one. */
export function tareaDe(messages: readonly TaskMessage[]): string {
  const visible = messages.filter(
    ({ role, _hidden, _system, _shared }) => role === 'user' && !_hidden && !_system && !_shared,
  );
  const last = visible.at(-1);
  return last ? String(last.ts ?? visible.length) : '';
}

export function agentKeyOf(convId: string | null | undefined, messages: readonly TaskMessage[]): string {
  return `${conversationKey(convId)}#${tareaDe(messages)}`;
}
