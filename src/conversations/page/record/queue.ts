// The messages that were still waiting when their chat was last seen.
import { attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { restoredQueue } from '../../record/queue.ts';
import { tareaCortada } from '../../unanswered.ts';
import { waits } from '../../waits.ts';
import { guarded } from '../panels/failures.ts';
import { hostOf } from '../panels/hosts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { queuedBubbles } from '../queued-bubbles.ts';
import { storedQueueOf } from '../stored-queues.ts';
import { isAtWork } from './holders.ts';

/** Gives a panel the messages that were waiting. `key`: the chat's name among the queues. */
export function restoreQueue(panel: ChatPanel, key: string): void {
  const host = hostOf(panel);
  const stored = storedQueueOf(key);
  const held = new Map(panel.queue.map((entry) => [entry.msg, entry]));
  const waiting = restoredQueue(stored, [...held.keys()], host.history());
  panel.queue = waiting.map((msg) => held.get(msg) ?? { msg, el: null });
  panel._queueRestored = true;
  if (held.size > 0 || waiting.length !== stored.length) host.saveQueue();
}

/** Draws the messages that wait, below a history that was just drawn. */
export function drawQueue(panel: ChatPanel): void {
  const { drawQueued } = queuedBubbles(panel);
  for (const entry of panel.queue) {
    guarded(() => (entry.el ? panel.messages.append(entry.el) : drawQueued(entry)));
  }
}

/** Starts the queue of a chat that was just loaded. A cut task resumes first, by itself, and the queue follows it. */
export function drainSoon(panel: ChatPanel, convId = panel.convId): void {
  const { clock, board, tasks, turns } = outside;
  if (panel.queue.length === 0 && !tasks.sigueTieneMas(panel)) return;
  clock.after(waits.drainAfterLoad, async () => {
    const check = attemptAsync(() => board.pendingLineCheck());
    await within(clock, waits.lineCheck, check, undefined);
    if (panel._disposed || panel.convId !== convId || isAtWork(panel)) return;
    if (!tareaCortada(panel, hostOf(panel).history(), tasks.taskWaitOnly)) guarded(() => turns.panelDrainOne(panel));
  });
}
