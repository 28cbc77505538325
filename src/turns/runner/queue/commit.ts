// A message leaves the queue only once it is on disk, as part of its chat.
import { attempt } from '../../../base/answer.ts';
import { randomBase36 } from '../../../base/ids.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';
import { isCopyOf } from '../../../conversations/record/queue.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import type { Parts, QueueCommit } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { withNotes } from './notes.ts';
import { sortWaiting } from './order.ts';

const CONFLICT =
  'Conflicto en la cola: un identificador contiene encargos distintos. Se conservan los mensajes; revisa la cola antes de continuar.';
const CONFLICT_MS = 8000;

const UNSAVED = 'No se pudo guardar la cola; se conserva para reintentar.';
const UNSAVED_MS = 3000;

const WAITED =
  '[This message was queued while you worked on the previous request. Handle it now (it may answer your question, ' +
  'continue the previous request, or be a separate task); answer it fully before anything else that is still queued.]';

const ID_LENGTH = 11;
/** How often the chat is saved without the messages that a stop overtook, before they stay in it. */
const TRIES = 2;

/** An id for a message that was stored without one. */
export const newQueueId = () => `q${randomBase36(11)}`;

/**
 * What leaves the queue for the next turn: one message that is new to the history, and whatever stands there already. A
 * save may have been cut between history and queue, and the same request may have been queued twice.
 */
function headBatch(queue: readonly QueueEntry[], history: readonly ChatMessage[]): QueueEntry[] {
  const { next, held } = sortWaiting(queue, history);
  const stays = [...next.slice(1), ...held];
  const isRepeated = ({ msg }: QueueEntry) => msg._qid && next[0] && isCopyOf(next[0].msg, msg);
  return queue.filter((entry) => !stays.includes(entry) || isRepeated(entry));
}

/** Whether one id stands for two different requests. Nothing tells which of them is meant. */
function hasConflict(batch: readonly QueueEntry[], history: readonly ChatMessage[]): boolean {
  const known = [...history, ...batch.map(({ msg }) => msg)];
  return batch.some(({ msg }) => msg._qid && known.some((other) => other._qid === msg._qid && !isCopyOf(msg, other)));
}

function isOwned(host: ChatHost): () => boolean {
  const { panel } = host;
  const history = host.history();
  const { convId, _turnGen, reqId } = panel;
  return () =>
    host.isCurrent() &&
    host.history() === history &&
    panel.convId === convId &&
    panel._turnGen === _turnGen &&
    panel.reqId === reqId;
}

/** Takes messages out of the history, in place: whoever holds the list goes on with it. */
function takeOut(history: ChatMessage[], messages: readonly ChatMessage[]): void {
  for (const message of messages) {
    const at = history.lastIndexOf(message);
    if (at >= 0) history.splice(at, 1);
  }
}

function dropStop(message: ChatMessage): void {
  delete message._taskStopped;
  delete message._taskStopGroup;
}

/** Makes a message again what it was when it was submitted. */
function dropTask(message: ChatMessage): void {
  dropStop(message);
  delete message._taskPending;
  delete message._taskBatchId;
  delete message._taskExecution;
  delete message._ownedCardIds;
  delete message._deCola;
  delete message._sinLanzar;
}

function dropSnapshots(messages: readonly ChatMessage[]): void {
  for (const message of messages) delete message.kbCardSnaps;
}

/** Switches the buttons of these messages off while they are being saved into the history. */
function lock(host: ChatHost, entries: readonly QueueEntry[], locked: boolean): void {
  for (const entry of entries) {
    entry._committing = locked;
    attempt(() => host.lockQueued(entry, locked));
  }
}

export function createCommit({ board, logError, toast }: RunnerPorts, { stops, tasks, web }: Parts) {
  function makeTask(message: QueuedMessage, batchId: string): void {
    const ids = tasks.taskCardIds([message], true, true);
    const cardOf = cardFinder(board);
    message.kbCardSnaps ??= {};
    for (const { id, title, content, executionId } of ids.flatMap((id) => cardOf(id) ?? [])) {
      message.kbCardSnaps[id] ??= { title, content, executionId };
    }
    Object.assign(message, { _taskBatchId: batchId, _taskPending: true, _ownedCardIds: ids, _deCola: true });
    // So the disk tells, should the page die before its turn or the user stop the chat meanwhile.
    message._sinLanzar = true;
    message._taskExecution ??= randomBase36(ID_LENGTH);
    dropStop(message);
  }

  function stopOnConflict(host: ChatHost): QueueCommit {
    host.panel._stoppedUnfinished = true;
    host.saveQueue();
    stops.markUserStopped(host);
    toast(CONFLICT, CONFLICT_MS);
    return { ok: false, conflict: true };
  }

  /** Puts the batch into the history. Answers what that has got, the note for the agent included. */
  function enter(history: ChatMessage[], batch: readonly QueueEntry[], includeInstruction: boolean): ChatMessage[] {
    const batchId = randomBase36(ID_LENGTH);
    const entered: ChatMessage[] = [];
    for (const { msg } of batch) {
      msg._qid ??= newQueueId();
      if ([...history, ...entered].some(({ _qid }) => _qid === msg._qid)) continue;
      makeTask(msg, batchId);
      entered.push(...withNotes(board, msg, history));
    }
    if (includeInstruction && entered.length > 0) entered.unshift({ role: 'user', content: WAITED, _system: true });
    history.push(...entered);
    return entered;
  }

  /**
   * Takes messages back from the chat when a stop came during their save. False when the disk keeps them: then the chat
   * does too.
   */
  async function isTakenBack(host: ChatHost, entered: readonly ChatMessage[], owns: () => boolean): Promise<boolean> {
    const history = host.history();
    takeOut(history, entered);
    for (let tries = 0; tries < TRIES; tries++) if ((await host.save()) || !owns()) return true;
    history.push(...entered);
    entered.forEach(dropStop);
    void host.save();
    return false;
  }

  async function commit(host: ChatHost, includeInstruction: boolean): Promise<QueueCommit> {
    const { panel } = host;
    const history = host.history();
    const batch = headBatch(panel.queue, history);
    const messages = batch.map(({ msg }) => msg);
    if (batch.length === 0) return { ok: true, added: 0, automaticOnly: true, isUsersTask: false };
    if (hasConflict(batch, history)) return stopOnConflict(host);

    const owns = isOwned(host);
    const withoutSnapshots = messages.filter(({ kbCardSnaps }) => !kbCardSnaps);
    lock(host, batch, true);
    const entered = enter(history, batch, includeInstruction);
    // The notes for the agent have no id.
    const added = entered.filter(({ _qid }) => _qid);
    host.saveQueue();

    const proof = messages.flatMap(({ _qid }) => history.find((message) => message._qid === _qid) ?? []);
    const isSaved = await host.saveProven({ messages: proof });
    if (!isSaved || !owns()) {
      if (owns()) {
        takeOut(history, entered);
        // Its cards may read otherwise when it is tried again.
        dropSnapshots(withoutSnapshots);
        host.saveQueue();
        if (!panel._reintentosCola) toast(UNSAVED, UNSAVED_MS);
      }
      return { ok: false };
    }

    const isStopped = added.length > 0 && stops.isUserStopped(host);
    if (isStopped && (await isTakenBack(host, entered, owns))) {
      added.forEach(dropTask);
      dropSnapshots(withoutSnapshots);
      host.saveQueue();
      return { ok: false, stopped: true };
    }

    // Whoever asked for the commit starts their turn at once.
    if (!isStopped) for (const message of added) delete message._sinLanzar;
    panel.queue = panel.queue.filter((entry) => !batch.includes(entry));
    for (const entry of batch) {
      if (history.includes(entry.msg)) host.releaseQueued(entry);
      else host.removeQueued(entry);
    }
    host.saveQueue();
    const automaticOnly = messages.every(({ _automatic }) => _automatic);
    const isUsersTask = !automaticOnly || messages.some(({ kbCard }) => kbCard);
    return { ok: true, added: added.length, automaticOnly, isUsersTask };
  }

  return async function panelQueueCommitToHistory(host: ChatHost, includeInstruction = false): Promise<QueueCommit> {
    const { panel } = host;
    if (web.webExecutionBlocked()) return { ok: false, recovery: true };
    // A panel that is still reading its chat takes another history when it has it.
    if (panel._queueCommitting || panel._hydrating) return { ok: false };
    const token = {};
    panel._queueCommitting = token;
    try {
      return await commit(host, includeInstruction);
    } catch (failure) {
      // The queue still has the messages, and they are tried again.
      logError('[cola]', failure);
      return { ok: false };
    } finally {
      // Otherwise the panel has got another chat, with a queue of its own.
      if (panel._queueCommitting === token) {
        panel._queueCommitting = null;
        const rest = panel.queue.filter(({ _committing }) => _committing);
        lock(host, rest, false);
      }
    }
  };
}
