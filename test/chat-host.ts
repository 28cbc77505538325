/*
 * Keeps one chat in memory behind the `ChatHost` interface, at three levels: the live panel, an
 * index of marks per chat id, and a map that plays the disk. Setters change only the panel or the
 * marks, and a save joins both into a detached copy for the disk. With `storage` given, queues go
 * there too, and a recovery copy is removed from it after a save that the disk took. Calls meant
 * for the screen are merely noted in `seen`, in their order.
 */
import { type Clock, systemClock } from '../src/base/clock.ts';
import { type KeyValueStorage, readStored, writeStored } from '../src/base/storage.ts';
import type { LiveChat } from '../src/conversations/live/chat.ts';
import type { ChatHost } from '../src/conversations/live/host.ts';
import { proofsHold } from '../src/conversations/proof-check.ts';
import type { Draft } from '../src/conversations/record/draft.ts';
import { checkpointIn, checkpointKey, taskProofOf, withoutSystemNotes } from '../src/conversations/record/sent.ts';
import { changeStoredQueues } from '../src/conversations/record/stored-queues.ts';
import type { ChatMessage, Conversation } from '../src/conversations/records.ts';
import { paraChat } from '../src/turns/runner/para-zuv.ts';

const noLongerWaiting = { _waitingTokens: false, _tokenResetAt: 0 };

type Marks = Omit<Conversation, 'id' | 'messages'>;

/**
 * An agent's chat without a window and without a store, for what runs on a `ChatHost`. It does as the real one does:
 * `chat-host.test.ts` puts both through the same cases.
 */
export function memoryChat(
  history: ChatMessage[] = [],
  convId: string | null = 'c1',
  clock: Pick<Clock, 'now'> = systemClock,
  storage?: KeyValueStorage,
) {
  const panel: LiveChat = { convId, history, queue: [], model: null, busy: false };
  const index = new Map<string, Marks>(convId ? [[convId, {}]] : []);
  /** One that refuses takes no save, but the store above it does. */
  const disk = { refuses: false, chats: new Map<string, Conversation>() };
  /** Each call of the screen, with what it was given. */
  const seen: [keyof ChatHost, unknown][] = [];
  const see = (call: keyof ChatHost) => (what: unknown) => void seen.push([call, what]);
  const composer: Draft = { text: '', attachments: [] };
  // Undefined while the chat has no id. The setters then write to a throwaway object, so marks set
  // before the first save are lost.
  const marks = () => index.get(panel.convId ?? '');

  /** It goes once its message is on disk. */
  async function dropRecoveryCopy({ id, messages = [] }: Conversation): Promise<void> {
    // Lets `save` return before the rest runs, so the recovery copy is still in storage right
    // after a save.
    await undefined;
    if (!storage) return;
    const key = checkpointKey(id);
    const checkpoint = checkpointIn(messages, readStored(storage, key));
    if (!checkpoint) return;
    writeStored(storage, key, null);
    if (panel.convId === id && panel._recoveredCheckpointId === checkpoint._qid) panel._recoveredCheckpointId = null;
  }

  function save(): Conversation | undefined {
    // While the history is still loading, nothing is stored; the flag records that a save was
    // asked for. An empty history is not stored either, but leaves no flag.
    if (panel._hydrating) panel._persistPending = true;
    if (panel._hydrating || panel.history.length === 0) return undefined;
    // A chat opened with a null id gets one at its first save: the index is empty, so it becomes
    // "c1".
    panel.convId ??= `c${index.size + 1}`;
    const { convId: id } = panel;
    if (!index.has(id)) index.set(id, { userStopped: panel._userStopped || undefined });
    const messages = withoutSystemNotes(panel.history).map((message) => ({ ...message, _retried: undefined }));
    // The round trip through JSON cuts every tie to the live messages and drops undefined fields,
    // which is how `_retried` and a cleared stop mark vanish.
    const chat = JSON.parse(JSON.stringify({ id, ...index.get(id), messages }));
    if (!disk.refuses) {
      disk.chats.set(id, chat);
      void dropRecoveryCopy(chat);
    }
    // The chat is returned even when the disk refuses, so the host's `save` answers true there
    // while `saveProven` answers false.
    return chat;
  }

  const host: ChatHost = {
    panel,
    keys: () => ({
      turn: panel.convId,
      doneLine: panel.convId ?? '',
      repairs: panel.convId ?? 'p',
      queue: panel.convId,
    }),
    history: () => panel.history,
    isCurrent: () => !panel._disposed,
    folder: () => undefined,
    takeModel: () => panel.model,
    context: async () => '',
    // Without the first test, a card whose agent is null would belong to a chat that has no id
    // yet.
    isAgentOf: ({ agentConvId }) => Boolean(agentConvId) && agentConvId === panel.convId,
    draft: () => composer,
    clearDraft: () => void Object.assign(composer, { text: '', attachments: [] }),
    saveModel: () => void save(),
    save: async () => Boolean(save()),
    async saveProven({ line, tasks, messages }) {
      const verifyTasks = tasks ? (panel._turnTaskUsers ?? []).map(taskProofOf) : undefined;
      // Cloned before the save, so the stored chat is compared with what was asked for at the
      // call, not with objects that may change.
      const proofs = structuredClone({ verifyRk: line, verifyTasks, verifyQueue: messages });
      const chat = save();
      return chat !== undefined && !disk.refuses && proofsHold(chat, proofs);
    },
    saveQueue() {
      const { convId: id, queue } = panel;
      if (!id || !storage) return true;
      const waiting = queue.map(({ msg }) => msg);
      // An empty queue removes the chat's entry instead of storing an empty list.
      return changeStoredQueues(storage, (all) => (waiting.length > 0 ? all.set(id, waiting) : all.delete(id)));
    },
    saveLayout: () => see('saveLayout')(undefined),
    hasStopMark: () => Boolean(marks()?.userStopped),
    setStopMark: (stopped) => void Object.assign(marks() ?? {}, { userStopped: stopped ? 1 : undefined }),
    async saveStopMark() {
      const { convId: id } = panel;
      if (!id) return true;
      // Only the mark changes on disk. Messages not yet saved stay out of it, and a chat the disk
      // has never seen gets a record with its id and perhaps the mark.
      const { userStopped, ...stored } = disk.chats.get(id) ?? { id };
      // When there is no mark this is false, and spreading false adds no field, so the old mark is
      // gone from the record.
      const isStopped = host.hasStopMark() && { userStopped: 1 as const };
      if (!disk.refuses) disk.chats.set(id, { ...stored, ...isStopped });
      return !disk.refuses;
    },
    state: () => marks()?.state ?? '',
    plan: () => marks()?.planLargo,
    setPlan: (planLargo) => void Object.assign(marks() ?? {}, { planLargo }),
    stuckBudget() {
      const { stuckRestarts = 0, stuckJudged = 0, stuckTold = false } = marks() ?? {};
      return { avisos: stuckRestarts, juicios: stuckJudged, dicho: stuckTold };
    },
    setStuckBudget({ avisos, juicios, dicho }) {
      Object.assign(marks() ?? {}, { stuckRestarts: avisos, stuckJudged: juicios, stuckTold: dicho });
    },
    setRunningTask: see('setRunningTask'),
    acceptEarlierLines: () => see('acceptEarlierLines')(undefined),
    pendingContinuation() {
      // `pendingContinue` alone decides: lists left without it give null, and the flag without
      // lists gives two empty ones.
      const { pendingContinue, pendingActs = [], pendingDirs = [] } = marks() ?? {};
      return pendingContinue ? { acts: pendingActs, dirs: pendingDirs } : null;
    },
    setPendingContinuation: (next) =>
      void Object.assign(marks() ?? {}, {
        pendingContinue: next ? 1 : undefined,
        pendingActs: next?.acts,
        pendingDirs: next?.dirs,
      }),
    word: (note) => paraChat(panel, note),

    draw: see('draw'),
    undraw: see('undraw'),
    drawLines: see('drawLines'),
    warn: (_message, issue) => see('warn')(issue),
    doubt: (_message, issue) => see('doubt')(issue),
    setBusy(busy) {
      panel.busy = busy;
      // Only becoming busy resets the waiting marks and stamps the activity time; becoming idle
      // leaves them as they were.
      if (busy) Object.assign(panel, { ...noLongerWaiting, _lastActivity: clock.now() });
      see('setBusy')(busy);
    },
    showStatus: see('showStatus'),
    showNews: see('showNews'),
    // Notes the reason held by the panel at the moment of the call, or undefined if no next try is
    // set.
    showRest: () => see('showRest')(panel._nextTry?.reason),
    showStopping: () => see('showStopping')(undefined),
    clearProgress: see('clearProgress'),
    clearStatus: () => see('clearStatus')(undefined),
    drawQueued: see('drawQueued'),
    lockQueued: see('lockQueued'),
    releaseQueued: see('releaseQueued'),
    removeQueued: see('removeQueued'),
    redrawQueued: see('redrawQueued'),
    showStopLine: see('showStopLine'),
    focus: () => see('focus')(undefined),
  };
  return { host, panel, disk, seen, composer };
}
