// How a task waits, and how it ends without having been completed.
import type { KanbanCard } from '../../board/records.ts';
import type { CardSnapshot } from '../../conversations/card-fields.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskWaitEntry } from '../../conversations/task-fields.ts';

/** Notes what the task waits for. With no entries left, it waits no more. */
export function setWait(task: ChatMessage, entries: TaskWaitEntry[]): void {
  if (entries.length === 0) {
    delete task._taskWaitingUser;
    return;
  }
  const ids = [...new Set(entries.flatMap((entry) => entry.ids))];
  task._taskWaitingUser = { entries, ids, reason: entries.map(({ reason }) => reason).join('\n') };
}

/** Ends the task's waits for these cards. A question without cards stays: only an answer or the user's stop ends it. */
export function dropWaits(task: ChatMessage, cardIds: readonly string[]): void {
  const entries = task._taskWaitingUser?.entries ?? [];
  const rest = entries.map((entry) => ({ ...entry, ids: entry.ids.filter((id) => !cardIds.includes(id)) }));
  setWait(
    task,
    rest.filter(({ ids }, at) => ids.length > 0 || entries[at]?.ids.length === 0),
  );
}

/** Notes that the task owns these cards no more. */
export function retireCards(task: ChatMessage, cardIds: readonly string[]): void {
  task._retiredCardIds = [...new Set([...(task._retiredCardIds ?? []), ...cardIds])];
}

export function retire(task: ChatMessage): void {
  Object.assign(task, { _taskPending: false, _taskRetired: true });
  delete task._taskWaitingUser;
}

/** The card as it was when its task was delivered. Older chats hold it as text. */
export const snapshotSentWith = ({ kbCardSnap }: ChatMessage): CardSnapshot | undefined =>
  kbCardSnap && typeof kbCardSnap !== 'string' ? kbCardSnap : undefined;

/** Whether the card was played again since the task took it. */
export function isOfAnotherRun(task: ChatMessage, card: KanbanCard): boolean {
  // One that waits in a queue has no snapshot yet but that of its delivery.
  const sent = task.kbCard === card.id ? snapshotSentWith(task) : undefined;
  const taken = task.kbCardSnaps?.[card.id] ?? sent;
  return Boolean(taken) && (taken?.executionId || null) !== (card.executionId || null);
}

/**
 * Whether ▶ brought the card to this chat, and the user has given it to another agent since. One without an agent may
 * be this chat's all the same: a page that ended right after the delivery has not stored it.
 */
export const isGivenAway = (task: ChatMessage, card: KanbanCard, host: ChatHost) =>
  task.kbCard === card.id && Boolean(card.agentConvId) && !host.isAgentOf(card);
