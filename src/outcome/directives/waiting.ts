// What the application says in a chat waits in its queue, stored before anybody is told of it.
import { attempt } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { QueueEntry } from '../../conversations/live/turn.ts';
import type { QueuedMessage } from '../../conversations/records.ts';

export const messageOf = (_qid: string, text: string, clock: Clock, _relevos: number): QueuedMessage => ({
  role: 'user',
  content: text,
  text,
  ts: clock.now(),
  _qid,
  _automatic: true,
  _injected: true,
  _relevos,
});

/** Puts a message into a chat's queue. False when page storage refuses it: then nothing of it is left. */
export function leaveInQueue(host: ChatHost, msg: QueuedMessage, place = host.panel.queue.length): boolean {
  const { panel } = host;
  const entry: QueueEntry = { msg };
  panel.queue.splice(place, 0, entry);
  if (!host.saveQueue()) {
    panel.queue.splice(panel.queue.indexOf(entry), 1);
    return false;
  }
  attempt(() => host.drawQueued(entry));
  return true;
}
