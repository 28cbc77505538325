// How a message leaves the queue: page storage has it at once, and keeps it until the disk has it in its chat.
import { attemptAsync } from '../../../base/answer.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';
import type { ChatMessage } from '../../../conversations/records.ts';

/** The save with which each task's last turn began. */
const savedWithTurn = new WeakMap<ChatMessage, boolean | Promise<boolean>>();

/** Saves what a turn works on. True only once that is on disk. */
export function saveTasks(host: ChatHost, tasks: readonly ChatMessage[]): boolean | Promise<boolean> {
  const saving = host.saveProven({ tasks: true });
  for (const task of tasks) savedWithTurn.set(task, saving);
  return saving;
}

export function removeEntry(host: ChatHost, entry: QueueEntry): void {
  const { panel } = host;
  panel.queue = panel.queue.filter((waiting) => waiting !== entry);
  host.saveQueue();
}

interface Files {
  attachDelete(path: string): unknown;
}

/** Drops a message that gets no turn. Its files are copies that only it has. */
export function discardEntry(host: ChatHost, entry: QueueEntry, api: Files): void {
  removeEntry(host, entry);
  host.removeQueued(entry);
  for (const { path } of entry.msg.attachments ?? []) if (path) void attemptAsync(() => api.attachDelete(path));
  // The store has it in the chat since a commit that the disk refused, and a new page would run it.
  if (entry.msg._taskBatchId) void host.save();
}

/** Takes a message out of the queue once its chat is stored with it. If the save fails, the next commit does this. */
export async function leaveQueue(host: ChatHost, entry: QueueEntry): Promise<void> {
  // That its chat is stored is enough: a stop or its turn may change the message meanwhile.
  if ((await savedWithTurn.get(entry.msg)) || (await host.saveProven({}))) removeEntry(host, entry);
}
