// The chat as an earlier page left it, and how it goes on.
import { attempt } from '../../../base/answer.ts';
import { showToast } from '../../../ui/page/index.ts';
import { withIds } from '../../record/old-queue.ts';
import { muestraBorradorConAcciones } from '../../record/repairs.ts';
import { storedQueue, storeQueue } from '../../record/stored-queues.ts';
import { hostOf } from '../panels/hosts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { drainSoon, drawQueue, restoreQueue } from '../record/queue.ts';
import { renderConversation } from '../record/window.ts';

const NOTICE = 8000;

const QUEUE_CONFLICT =
  'Conflicto en la cola: se conservan encargos distintos con el mismo identificador. Revisa la cola antes de continuar.';

interface OwnChatWords {
  /** Its first bubble, which is not stored. */
  welcome: string;
  queueUnconfirmed: string;
}

const queueKeyOf = (panel: ChatPanel) => hostOf(panel).keys().queue ?? '';

/** Reads the stored queue before anything can be added to it: whoever saves the queue writes over that one. */
export function readQueue(panel: ChatPanel): void {
  const { storage } = outside;
  const key = queueKeyOf(panel);
  const stored = storedQueue(storage, key) ?? [];
  if (stored.some(({ _qid }) => !_qid)) storeQueue(storage, key, withIds(stored, hostOf(panel).history()));
  restoreQueue(panel, key);
}

/** Mends what older versions left. */
function repair(panel: ChatPanel): void {
  const { turns } = outside;
  const host = hostOf(panel);
  const history = host.history();
  const shown = attempt(() => muestraBorradorConAcciones(history));
  const delivered = attempt(() => turns.respuestaDeTarjetaEnChat(history));
  const requeued = attempt(() => turns.devuelveLoteViejo(history, queueKeyOf(panel)));
  if (requeued) restoreQueue(panel, queueKeyOf(panel));
  if (shown || delivered || requeued) void host.save();
}

function isQueueStored(panel: ChatPanel): boolean {
  const waiting = panel.queue.map(({ msg }) => msg);
  const isSaved = hostOf(panel).saveQueue();
  return isSaved && JSON.stringify(storedQueue(outside.storage, queueKeyOf(panel))) === JSON.stringify(waiting);
}

/** Checks a restored queue. Nothing of a doubtful one runs before the user has looked at it. */
function checkQueue(panel: ChatPanel, unconfirmed: string): void {
  const { queue } = panel;
  if (queue.length === 0) return;
  const arrived = new Set(
    hostOf(panel)
      .history()
      .flatMap(({ _qid }) => _qid || []),
  );
  // The copies of what has arrived are gone by now.
  if (queue.some(({ msg }) => msg._qid && arrived.has(msg._qid))) {
    outside.turns.markUserStopped(panel);
    showToast(QUEUE_CONFLICT, NOTICE);
  } else if (!isQueueStored(panel)) {
    panel._userStopped = 1;
    showToast(unconfirmed, NOTICE);
  }
}

/** Shows the chat as it was stored. False when it was there already: the user may have signed out and in again. */
export function restoreOwnChat(panel: ChatPanel, { welcome, queueUnconfirmed }: OwnChatWords): boolean {
  if (panel._allMsgs) return false;
  repair(panel);
  if (!outside.api.webExecutionBlocked()) checkQueue(panel, queueUnconfirmed);
  renderConversation(panel, [{ role: 'assistant', content: welcome }, ...hostOf(panel).history()]);
  drawQueue(panel);
  return true;
}

/** Goes on with what was cut. Comes once the turns are known that an earlier page left. */
export function resumeOwnChat(panel: ChatPanel): void {
  outside.turns.maybeResume(panel);
  drainSoon(panel);
}
