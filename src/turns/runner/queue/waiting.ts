// What the user does with a message that waits.
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';
import type { TaskKey } from '../../../conversations/task-fields.ts';
import { letGoOn } from '../../../outcome/relays.ts';
import { taskKey } from '../../../outcome/tasks/kinds.ts';
import { hasWorkLeft, isCut } from '../chat-state.ts';
import type { Parts, Queue } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { newQueueId } from './commit.ts';
import { discardEntry, leaveQueue } from './leaving.ts';
import { withNotes } from './notes.ts';
import { tellHeld } from './order.ts';

const IN_PROCESS = 'Ese mensaje ya se está procesando';
const DROPPED = 'Mensaje eliminado de la cola';
const NOTICE_MS = 3000;

export const STEER_REASON = 'información nueva del usuario';
const STEER_NOTE =
  '[AVISO DE ÚLTIMA HORA del usuario, entregado MIENTRAS trabajabas (mensaje justo encima). Tenlo en cuenta desde ya ' +
  'y sigue con la MISMA tarea donde la dejaste: NO rehagas lo que ya esté hecho, no empieces de cero y no la des por ' +
  'terminada antes de tiempo.]';

export function createWaiting(
  ports: RunnerPorts,
  { newcomers, runs, stops, tasks }: Parts,
): Pick<Queue, 'steerNow' | 'dropQueued'> {
  const { api, board, clock, toast } = ports;

  /**
   * The queue's entry of a message. Nothing once that is on its way into the history, or there while the disk still
   * lacks it.
   */
  const waitingEntry = (host: ChatHost, msg: QueuedMessage) =>
    host.panel.queue.find((entry) => entry.msg === msg && !entry._committing && !host.history().includes(msg));

  /** The tasks that a steer is a note to. None: it is a task itself. */
  function ownersOf(host: ChatHost): TaskKey[] {
    const { panel } = host;
    const running = panel.busy || panel._finalizing ? (panel._turnTaskUsers ?? []) : [];
    const owners = running.length > 0 || !isCut(host, { tasks }) ? running : tasks.taskUsersForTurn(host.history());
    return owners.flatMap((task) => taskKey(task) ?? []);
  }

  function idleCard({ kbCard }: ChatMessage): void {
    const card = board.cards().find(({ id }) => id === kbCard);
    if (card?.runState !== 'running') return;
    Object.assign(card, { runState: 'idle', runReqId: null, updatedAt: clock.now() });
    board.save();
    board.repaint();
  }

  return {
    steerNow(host, msg) {
      const entry = waitingEntry(host, msg);
      if (!entry) return;
      const { panel } = host;
      // Old messages have no id, and only by it is a restart to know that this one has left.
      msg._qid ??= newQueueId();
      letGoOn(host);
      host.saveQueue();
      newcomers.takeUp(host, entry);
      // The user acts here, and a stopped chat would only say that it was interrupted.
      stops.clearUserStopped(host);
      const owners = ownersOf(host);
      if (owners.length > 0) msg._duenos = owners;
      host.releaseQueued(entry);
      host.history().push(...withNotes(board, msg, host.history()));
      if (owners.length > 0) host.history().push({ role: 'user', content: STEER_NOTE, _system: true });
      void leaveQueue(host, entry);
      const { busy, _finalizing, reqId } = panel;
      if (busy && reqId) {
        panel._steerReq = reqId;
        api.abort(reqId, STEER_REASON);
      } else if (_finalizing && reqId) {
        panel._steerAfter = reqId;
      } else {
        runs.start(host, { automatic: true });
      }
    },

    dropQueued(host, msg) {
      const entry = waitingEntry(host, msg);
      if (!entry) {
        toast(IN_PROCESS, NOTICE_MS);
        return;
      }
      discardEntry(host, entry, api);
      tellHeld(host, { tasks });
      if (host.panel._nextTry?.awaitsUser && !hasWorkLeft(host, { tasks })) {
        host.panel._nextTry = null;
        host.showRest();
      }
      idleCard(msg);
      toast(DROPPED, NOTICE_MS);
    },
  };
}
