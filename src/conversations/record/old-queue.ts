import type { ChatMessage, QueuedMessage } from '../records.ts';
import { isCopyOf } from './queue.ts';

/**
 * Gives the messages of an old queue their ids. Earlier versions gave them none, so nothing told that one had reached
 * the history. Each one there stands for one that waits; what is left gets an id.
 */
export function withIds(queue: readonly QueuedMessage[], history: readonly ChatMessage[]): QueuedMessage[] {
  const arrived = history.filter(({ _qid }) => !_qid);
  return queue.flatMap((queued) => {
    if (queued._qid) return [queued];
    const at = arrived.findIndex((message) => isCopyOf(queued, message));
    if (at < 0) return [{ ...queued, _qid: `queue:${crypto.randomUUID()}` }];
    arrived.splice(at, 1);
    return [];
  });
}
