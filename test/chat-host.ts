import { type Clock, systemClock } from '../src/base/clock.ts';
import type { ChatHost, LiveChat } from '../src/conversations/page/index.ts';
import { proofsHold } from '../src/conversations/proof-check.ts';
import { taskProofOf, withoutSystemNotes } from '../src/conversations/record/sent.ts';
import type { ChatMessage, Conversation } from '../src/conversations/records.ts';

const noLongerWaiting = { _stuckFlagged: false, _waitingTokens: false, _tokenResetAt: 0 };

type Marks = Pick<Conversation, 'userStopped' | 'pendingContinue' | 'pendingActs' | 'pendingDirs'>;

/**
 * An agent's chat without a window and without a store, for what runs on a `ChatHost`. It does as the real one does:
 * `chat-host.test.ts` puts both through the same cases.
 */
export function memoryChat(
  history: ChatMessage[] = [],
  convId: string | null = 'c1',
  clock: Pick<Clock, 'now'> = systemClock,
) {
  const panel: LiveChat = { convId, history, queue: [], model: null, busy: false };
  const index = new Map<string, Marks>(convId ? [[convId, {}]] : []);
  /** One that refuses takes no save, but the store above it does. */
  const disk = { refuses: false, chats: new Map<string, Conversation>() };
  /** Each call of the screen, with what it was given. */
  const seen: [keyof ChatHost, unknown][] = [];
  const see = (call: keyof ChatHost) => (what: unknown) => void seen.push([call, what]);
  const marks = () => index.get(panel.convId ?? '');

  function save(): Conversation | undefined {
    if (panel._hydrating) panel._persistPending = true;
    if (panel._hydrating || panel.history.length === 0) return undefined;
    panel.convId ??= `c${index.size + 1}`;
    const { convId: id } = panel;
    if (!index.has(id)) index.set(id, {});
    const chat = JSON.parse(JSON.stringify({ id, ...index.get(id), messages: withoutSystemNotes(panel.history) }));
    if (!disk.refuses) disk.chats.set(id, chat);
    return chat;
  }

  const host: ChatHost = {
    panel,
    keys: () => ({ turn: panel.convId, doneLine: panel.convId ?? '', queue: panel.convId }),
    history: () => panel.history,
    isCurrent: () => !panel._disposed,
    folder: () => undefined,
    takeModel: () => panel.model,
    saveModel: () => void save(),
    save: async () => Boolean(save()),
    async saveProven({ line, tasks, messages }) {
      const verifyTasks = tasks ? (panel._turnTaskUsers ?? []).map(taskProofOf) : undefined;
      const proofs = structuredClone({ verifyRk: line, verifyTasks, verifyQueue: messages });
      const chat = save();
      return chat !== undefined && !disk.refuses && proofsHold(chat, proofs);
    },
    saveQueue: () => true,
    hasStopMark: () => Boolean(marks()?.userStopped),
    setStopMark: (stopped) => void Object.assign(marks() ?? {}, { userStopped: stopped ? 1 : undefined }),
    pendingContinuation() {
      const { pendingContinue, pendingActs = [], pendingDirs = [] } = marks() ?? {};
      return pendingContinue ? { acts: pendingActs, dirs: pendingDirs } : null;
    },
    setPendingContinuation: (next) =>
      void Object.assign(marks() ?? {}, {
        pendingContinue: next ? 1 : undefined,
        pendingActs: next?.acts,
        pendingDirs: next?.dirs,
      }),
    word: (note) => note,

    draw: see('draw'),
    setBusy(busy) {
      panel.busy = busy;
      if (busy) Object.assign(panel, { ...noLongerWaiting, _lastActivity: clock.now() });
      see('setBusy')(busy);
    },
    showStatus: see('showStatus'),
    showNews: see('showNews'),
    showStopping: () => see('showStopping')(undefined),
    clearProgress: see('clearProgress'),
    clearStatus: () => see('clearStatus')(undefined),
  };
  return { host, panel, disk, seen };
}
