import { isRecord, numberOf, recordsOf, textOf } from '../base/json.ts';
import type { Asked, ChatMessage, Conversation, ConversationIndexEntry } from './records.ts';
import { fieldsForIndex } from './stored-fields.ts';

export const COMPACT_MARKER = '⟦COMPACT_NOTE⟧';

const ERROR_MARK = '⚠';
const ERROR_MAX = 120;

/** The messages of a stored chat. In a file that was edited by hand, list and elements may be anything. */
export function messagesOf(chat: Conversation): ChatMessage[] {
  return Array.isArray(chat.messages) ? chat.messages.filter((message) => isRecord(message)) : [];
}

function newestAnswer(chat: Conversation, fits: (message: ChatMessage) => unknown): ChatMessage | undefined {
  if (!Array.isArray(chat.messages)) return undefined;
  return chat.messages.findLast((message) => message?.role === 'assistant' && fits(message));
}

/** The error that an answer tells; empty for one that is no error. */
export function errorIn(content: string): string {
  const text = content.trim();
  return text.startsWith(ERROR_MARK) ? text.slice(ERROR_MARK.length).trimStart().slice(0, ERROR_MAX) : '';
}

function errorOf(chat: Conversation): string {
  const answer = newestAnswer(
    chat,
    ({ _system, _shared, content }) =>
      !_system && !_shared && typeof content === 'string' && !content.startsWith(COMPACT_MARKER),
  );
  return errorIn(answer?.content ?? '');
}

/** What a chat's unfinished tasks ask their user, the newest first. What cards ask stands on them. */
export function questionIn(messages: readonly ChatMessage[]): Asked | undefined {
  const asked = messages.flatMap(({ _taskPending, _taskStopped, _taskWaitingUser: wait }) => {
    const text = textOf(wait?.reason);
    if (!_taskPending || _taskStopped || wait?.ids?.length || !text) return [];
    return { text, at: numberOf(recordsOf(wait?.entries).at(-1)?.createdAt) };
  });
  const [newest, ...others] = asked.sort((a, b) => b.at - a.at);
  return newest && { at: newest.at, text: [newest, ...others].map(({ text }) => text).join('\n') };
}

/** Makes the index entry of a chat. Old records lack summary and error, so these are read from the messages. */
export function lightConv(chat: Conversation): ConversationIndexEntry {
  const { lastError = errorOf(chat), lastSummary } = chat;
  const summary = lastSummary || (newestAnswer(chat, ({ appSummary }) => appSummary)?.appSummary ?? lastSummary);
  const fields = fieldsForIndex({ ...chat, lastError, lastSummary: summary });
  const question = chat.waitingForUser ? questionIn(messagesOf(chat)) : undefined;
  const entry = Object.fromEntries(fields) as Omit<ConversationIndexEntry, 'id'>;
  return { id: chat.id, ...entry, ...(question && { question }) };
}
