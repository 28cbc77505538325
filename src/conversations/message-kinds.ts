import { textOf } from '../base/json.ts';
import { COMPACT_MARKER, errorIn } from './index-entry.ts';
import type { ChatMessage } from './records.ts';

/** What a bubble shows. An empty `text` counts only on a user's message, which may be attachments alone. */
export function dispText({ role, text, content }: ChatMessage): string {
  return typeof text === 'string' && (text !== '' || role !== 'assistant') ? text : textOf(content);
}

export const isCompactionNote = ({ content }: ChatMessage) => textOf(content).startsWith(COMPACT_MARKER);

/** Whether a message is drawn. A note for the agent is not, and neither is a line that an earlier version wrote. */
export const hasBubble = ({ _system, _hidden, _reviewStatus, _lineaRevisar }: ChatMessage) =>
  !(_system || _hidden || _reviewStatus || _lineaRevisar);

/** What an agent is to answer now. What it cites goes along in the turn's context, which stands below it. */
export const lastRequest = (messages: readonly ChatMessage[]) =>
  messages.findLast(({ role, _system, _shared }) => role === 'user' && !_system && !_shared);

/** Whether a message is the application's own word, which neither asks nor answers. */
export const _esAviso = (message: ChatMessage) =>
  Boolean(message._system || message._aviso) || isCompactionNote(message);

/** Whether a message is an answer of this chat's own agent, also when it is an error. */
export const isAnswer = (message: ChatMessage) =>
  message.role === 'assistant' && !message._shared && !_esAviso(message);

/**
 * Whether the message only tells how a turn ended that brought no answer. A question is one, and any other true answer
 * knows what it took.
 */
export const isEnding = ({ role, content, aborted, safeToReplay, waitingForUser, worked, tokens }: ChatMessage) => {
  const isTrue = waitingForUser || worked || tokens;
  return (
    role === 'assistant' &&
    (aborted !== undefined || safeToReplay !== undefined || (!isTrue && errorIn(textOf(content)) !== ''))
  );
};
