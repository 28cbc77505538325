// Unfinished tasks that came with a data root which is new to this installation are somebody else's, until the user has
// let them in. What was begun here is the user's own, and goes on as always.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { parseJsonList } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { titleOf } from '../../../conversations/actions/listing.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';
import { restoredQueue } from '../../../conversations/record/queue.ts';
import { storedQueue, storeQueue } from '../../../conversations/record/stored-queues.ts';
import type { ChatMessage, ConversationIndexEntry } from '../../../conversations/records.ts';
import { waits } from '../../../conversations/waits.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { BEGUN_HERE } from '../../../workspaces/exported-state.ts';
import { inkOf } from '../../../workspaces/newcomers/question.ts';
import type { Companions } from '../../../workspaces/newcomers/records.ts';
import { named } from '../../../workspaces/writer/older-copy.ts';
import type { Newcomers, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { newQueueId } from '../queue/commit.ts';
import { stopTasks } from '../stops/index.ts';
import { createUnfinished } from './unfinished.ts';

const NOT_LET_IN =
  'En espera: esta tarea vino a medias con la carpeta de datos y aún no la has permitido. Escribe «continúa» para ' +
  'seguir solo con este chat.';

const allTrue = async (saves: Promise<boolean>[]) => (await Promise.all(saves)).every(Boolean);

/**
 * Stops all that is unfinished in a chat. What waited stays to be read, as a task of its chat, so none of it follows
 * the user's next words by itself.
 */
function stopAll(history: ChatMessage[], waiting: readonly ChatMessage[]): void {
  history.push(...waiting);
  for (const message of waiting) message._taskPending = true;
  // Else a later message would wait for it, stopped or not.
  for (const message of history) delete message._sinLanzar;
  stopTasks(history);
}

/**
 * The name under which a chat counts as begun here. The ids are a stranger's, who may call a chat as the manager's is
 * called, or as a card. A new chat has none.
 */
function nameOf({ panel, keys }: ChatHost): string | undefined {
  if (panel.convId) return `chat ${panel.convId}`;
  const { turn } = keys();
  return turn ? `own ${turn}` : undefined;
}

export function createNewcomers(ports: RunnerPorts, { queue, resume, stops, tasks }: Parts): Newcomers {
  const { api, chats, clock, newcomers, storage } = ports;
  const { isUnfinished, isLeftUnfinished } = createUnfinished(api, { tasks });
  let begun: Set<unknown> | undefined;
  /**
   * Whether the user has refused the data root. The next start asks about it again, and must not ask about what was
   * begun since.
   */
  let isRefused = false;
  /** The chats without a panel that have unfinished tasks, once they were looked through. */
  let closed: ConversationIndexEntry[] | undefined;
  let isLooking = false;

  function begunHere(): Set<unknown> {
    begun ??= new Set(parseJsonList(readStored(storage, BEGUN_HERE)));
    return begun;
  }

  const isBegun = (name: string) => newcomers.isKnown(null) || begunHere().has(name);
  const mayGoOn = (kind: 'chat' | 'card', id: string) => isBegun(`${kind} ${id}`);

  function mayChatGoOn(host: ChatHost): boolean {
    const name = nameOf(host);
    return !name || isBegun(name);
  }

  const holds = (host: ChatHost) => !mayChatGoOn(host) && isUnfinished(host);

  function begin(names: string[]): void {
    if (newcomers.isKnown(null) && !isRefused) return;
    const own = begunHere();
    const added = names.filter((name) => !own.has(name));
    if (added.length === 0) return;
    for (const name of added) own.add(name);
    writeStored(storage, BEGUN_HERE, JSON.stringify([...own]));
  }

  function beginChat(host: ChatHost): void {
    const name = nameOf(host);
    if (name) begin([name]);
  }

  /** Stops a chat with all that waits in it, apart from `kept`. True once that is on disk. */
  async function stop(host: ChatHost, kept?: QueueEntry): Promise<boolean> {
    const { panel } = host;
    const history = host.history();
    const waiting = panel.queue.filter((entry) => entry !== kept && !history.includes(entry.msg));
    for (const { msg } of waiting) msg._qid ??= newQueueId();
    // By its id, a restart knows what has left the queue.
    if (waiting.length > 0) host.saveQueue();
    stopAll(
      history,
      waiting.map(({ msg }) => msg),
    );
    for (const entry of waiting) attempt(() => host.releaseQueued(entry));
    stops.markUserStopped(host);
    if (!(await host.saveProven({}))) return false;
    const hasLeft = ({ msg }: QueueEntry) => msg._taskStopped && history.includes(msg);
    if (!panel.queue.some(hasLeft)) return true;
    panel.queue = panel.queue.filter((entry) => !hasLeft(entry));
    return host.saveQueue();
  }

  const openIds = () => new Set(chats.all().flatMap(({ panel }) => [panel.convId, panel._layoutConvId]));

  /** Whether the chat has no panel, and nothing that was begun here. */
  const isLeft = ({ id }: ConversationIndexEntry) => !openIds().has(id) && !mayGoOn('chat', id);

  async function stopClosed(chat: ConversationIndexEntry): Promise<boolean> {
    const { id, planLargo } = chat;
    const messages = [...(await api.convGet(id))];
    // Others were stopped before it, and the user may be at work there by now.
    if (!isLeft(chat)) return true;
    const queue = storedQueue(storage, id) ?? [];
    stopAll(messages, restoredQueue(queue, [], messages));
    const isStored = await chats.saveClosed({
      id,
      messages,
      userStopped: 1,
      pendingContinue: null,
      pendingActs: null,
      pendingDirs: null,
      ...(PLAN_LARGO.enMarcha(planLargo) && { planLargo: PLAN_LARGO.cierra(planLargo) }),
    });
    return isStored && (queue.length === 0 || storeQueue(storage, id, []));
  }

  /** The chats without a panel that have unfinished tasks. Nothing while the index has not come. */
  async function unfinishedClosed(): Promise<ConversationIndexEntry[] | undefined> {
    const found: ConversationIndexEntry[] = [];
    for (const chat of chats.index() ?? []) {
      if (isLeft(chat) && (await isLeftUnfinished(chat, storedQueue(storage, chat.id) ?? []))) found.push(chat);
    }
    return chats.index() && found;
  }

  async function lookThrough(): Promise<void> {
    if (isLooking) return;
    isLooking = true;
    closed = await attemptAsync(unfinishedClosed);
    isLooking = false;
  }

  const stopOpen = () =>
    allTrue(
      chats
        .all()
        .filter(holds)
        .map((host) => stop(host)),
    );

  /**
   * Stops the open chats, the closed ones, and the open ones once more: what the user opens or closes meanwhile is
   * among either of them.
   */
  async function stopEverything(): Promise<boolean> {
    const areOpenStopped = await stopOpen();
    const areClosedStopped = await attemptAsync(async () => {
      const left = await unfinishedClosed();
      for (const chat of left ?? []) if (!(await stopClosed(chat))) return false;
      return left !== undefined;
    });
    return areOpenStopped && areClosedStopped === true && stopOpen();
  }

  /** Lets the chat go on as after a load, with the cut task first. */
  function goOn(host: ChatHost): void {
    if (host.panel._nextTry?.awaitsUser) {
      host.panel._nextTry = null;
      host.showRest();
    }
    resume.maybeResume(host, true);
    clock.after(waits.drainAfterLoad, () => void queue.panelDrainOne(host));
  }

  function letIn(): void {
    const own = begunHere();
    const resting = chats.all().filter((host) => host.keys().turn && !own.has(nameOf(host)));
    own.clear();
    writeStored(storage, BEGUN_HERE, null);
    for (const host of resting) attempt(() => goOn(host));
  }

  /** By these the user knows what was finished since. They may be a stranger's. */
  function titlesOf(ids: (string | null)[]): string {
    const chosen = (chats.index() ?? []).filter(({ id }) => ids.includes(id));
    return named(chosen.map((chat) => inkOf(titleOf(chat))).filter(Boolean));
  }

  const companions: Companions = {
    describe({ root }) {
      if (!root) return [];
      if (!closed) {
        void lookThrough();
        return undefined;
      }
      const open = chats.all().filter((host) => holds(host) && (!host.hasStopMark() || host.panel.queue.length > 0));
      const ids = [...open.map(({ panel }) => panel.convId), ...closed.filter(isLeft).map(({ id }) => id)];
      if (ids.length === 0) return [];
      const what =
        ids.length === 1 ? 'Un chat con una tarea sin terminar' : `${ids.length} chats con una tarea sin terminar`;
      const titles = titlesOf(ids);
      return [titles ? `${what}: ${titles}` : what];
    },
    async refuse({ root }) {
      if (!root) return true;
      isRefused = true;
      return stopEverything();
    },
    welcome: ({ root }) => root && letIn(),
  };

  return {
    mayGoOn,
    beginChat,
    beginCards: (ids) => begin(ids.map((id) => `card ${id}`)),
    holds,
    takeUp(host, kept) {
      if (holds(host)) void stop(host, kept);
      beginChat(host);
    },
    mustRest(host) {
      if (mayChatGoOn(host)) return false;
      if (!host.panel.busy && isUnfinished(host) && !host.hasStopMark()) {
        host.panel._nextTry = { reason: NOT_LET_IN, awaitsUser: true };
        host.showRest();
      }
      return true;
    },
    start: () => newcomers.add(companions),
  };
}
