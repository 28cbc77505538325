import type { KanbanCard } from '../src/board/records.ts';
import type { ChatMessage } from '../src/conversations/records.ts';

/** One that is being worked on, in its run "e1". */
export const card = (id: string, fields: Partial<KanbanCard> = {}) =>
  ({ id, title: id, content: '', column: 'progress', runState: 'running', executionId: 'e1', ...fields }) as KanbanCard;

let lastTs = 0;

/** Each is written after the one before it. */
export const user = (content: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'user',
  content,
  ts: ++lastTs,
  ...fields,
});

/** An unfinished task, whose text is its key. */
export const task = (content: string, fields: Partial<ChatMessage> = {}) =>
  user(content, { _taskExecution: content, _taskPending: true, ...fields });

/** Has a task wait for the user: it asks one question for each list of cards. */
export function waitingFor(...cardIds: string[][]): Pick<ChatMessage, '_taskWaitingUser'> {
  const entries = cardIds.map((ids, at) => ({ group: `w${at + 1}`, createdAt: 10, reason: '¿Cuál?', ids }));
  return { _taskWaitingUser: { entries, ids: cardIds.flat(), reason: '¿Cuál?' } };
}
