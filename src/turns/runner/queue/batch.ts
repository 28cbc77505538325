// What leaves the queue for the next turn.
import { randomBase36 } from '../../../base/ids.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';
import { isCopyOf } from '../../../conversations/record/queue.ts';
import type { ChatMessage } from '../../../conversations/records.ts';

/** For a message that was stored without one. */
export const newQueueId = () => `q${randomBase36(11)}`;

/**
 * One message that is new to the history, and whatever stands there already: a save may have been cut between history
 * and queue, and the same request may have been queued twice.
 */
export function headBatch(queue: readonly QueueEntry[], history: readonly ChatMessage[]): QueueEntry[] {
  const arrived = new Set(history.map(({ _qid }) => _qid).filter(Boolean));
  const next = queue.findIndex(({ msg }) => !arrived.has(msg._qid));
  const head = next < 0 ? [...queue] : queue.slice(0, next + 1);
  const isRepeated = ({ msg }: QueueEntry) => head.some((taken) => msg._qid && isCopyOf(taken.msg, msg));
  return [...head, ...queue.slice(head.length).filter(isRepeated)];
}

/** One id stands for two different requests, and nothing tells which of them is meant. */
export function hasConflict(batch: readonly QueueEntry[], history: readonly ChatMessage[]): boolean {
  const known = [...history, ...batch.map(({ msg }) => msg)];
  return batch.some(({ msg }) => msg._qid && known.some((other) => other._qid === msg._qid && !isCopyOf(msg, other)));
}
