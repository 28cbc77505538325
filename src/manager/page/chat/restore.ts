// The chat as an earlier page left it, and how it goes on.
import { attempt } from '../../../base/answer.ts';
import { drainSoon, drawQueue, hostOf, renderConversation, restoreQueue } from '../../../conversations/page/index.ts';
import { muestraBorradorConAcciones } from '../../../conversations/record/repairs.ts';
import { storedQueue, storeQueue } from '../../../conversations/record/stored-queues.ts';
import { showToast } from '../../../ui/page/index.ts';
import { MANAGER_KEYS } from '../../chat/host.ts';
import { withIds } from '../../chat/old-queue.ts';
import { outside } from '../outside.ts';
import { zuvHistory, zuvPanel } from './state.ts';
import { QUEUE_CONFLICT, QUEUE_UNCONFIRMED, WELCOME } from './texts.ts';

const NOTICE = 8000;

const KEY = MANAGER_KEYS.queue;

/** Before anything can be added to it: whoever saves the queue writes over the stored one. */
export function readQueue(): void {
  const { storage } = outside;
  const stored = storedQueue(storage, KEY) ?? [];
  if (stored.some(({ _qid }) => !_qid)) storeQueue(storage, KEY, withIds(stored, zuvHistory));
  restoreQueue(zuvPanel, KEY);
}

/** Mends what older versions left. */
function repair(): void {
  const { turns } = outside;
  const shown = attempt(() => muestraBorradorConAcciones(zuvHistory));
  const delivered = attempt(() => turns.respuestaDeTarjetaEnChat(zuvHistory));
  const requeued = attempt(() => turns.devuelveLoteViejo(zuvHistory, KEY));
  if (requeued) restoreQueue(zuvPanel, KEY);
  if (shown || delivered || requeued) void hostOf(zuvPanel).save();
}

function isQueueStored(): boolean {
  const waiting = zuvPanel.queue.map(({ msg }) => msg);
  return hostOf(zuvPanel).saveQueue() && JSON.stringify(storedQueue(outside.storage, KEY)) === JSON.stringify(waiting);
}

/** Nothing of a doubtful queue runs before the user has looked at it. */
function checkQueue(): void {
  const { queue } = zuvPanel;
  if (queue.length === 0) return;
  const arrived = new Set(zuvHistory.map(({ _qid }) => _qid).filter(Boolean));
  // The copies of what has arrived are gone by now.
  if (queue.some(({ msg }) => arrived.has(msg._qid))) {
    outside.turns.markUserStopped(zuvPanel);
    showToast(QUEUE_CONFLICT, NOTICE);
  } else if (!isQueueStored()) {
    zuvPanel._userStopped = 1;
    showToast(QUEUE_UNCONFIRMED, NOTICE);
  }
}

function draw(): void {
  renderConversation(zuvPanel, [{ role: 'assistant', content: WELCOME }, ...zuvHistory]);
  drawQueue(zuvPanel);
}

/** Goes on with what was cut. Comes once the turns are known that an earlier page left. */
export function resumeManager(): void {
  const { board, turns } = outside;
  // The user may have signed out and in again meanwhile.
  if (!zuvPanel._allMsgs) {
    repair();
    if (!outside.api.webExecutionBlocked()) checkQueue();
    draw();
    attempt(() => board.kbCuraTarjetasPendientes());
  }
  turns.maybeResume(zuvPanel);
  drainSoon(zuvPanel);
}
