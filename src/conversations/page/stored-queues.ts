import { changeStoredQueues, storedQueue } from '../record/stored-queues.ts';
import type { QueuedMessage } from '../records.ts';
import { allLivePanels } from './panels/live-panels.ts';
import { outside } from './panels/outside.ts';

export const storedQueueOf = (convId: string): QueuedMessage[] => storedQueue(outside.storage, convId) ?? [];

/**
 * Saves the queues of all panels. A chat without a live panel keeps its entry, and so does one whose panel has not read
 * it back yet.
 */
export function savePanelQueues(): boolean {
  return changeStoredQueues(outside.storage, (queues) => {
    for (const { convId, queue, _queueRestored } of allLivePanels()) {
      if (!convId) continue;
      if (queue.length > 0)
        queues.set(
          convId,
          queue.map(({ msg }) => msg),
        );
      else if (_queueRestored) queues.delete(convId);
    }
  });
}

export function dropPersistedQueues(convIds: Iterable<string>): void {
  changeStoredQueues(outside.storage, (queues) => {
    for (const id of convIds) queues.delete(id);
  });
}
