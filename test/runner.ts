import type { UsageSnapshot } from '../src/accounts/records.ts';
import type { KeyValueStorage } from '../src/base/storage.ts';
import type { Api } from '../src/bridge/api.ts';
import { restoredQueue } from '../src/conversations/record/queue.ts';
import { storedQueue } from '../src/conversations/record/stored-queues.ts';
import type { ChatMessage, Conversation } from '../src/conversations/records.ts';
import { waits } from '../src/conversations/waits.ts';
import type { ReplyOutcome } from '../src/outcome/reply-outcome.ts';
import { createReviewStore } from '../src/outcome/review-store.ts';
import type { FailedTurn, RanTurn, TurnAnswer, TurnRequest } from '../src/turns/records.ts';
import { createRunner } from '../src/turns/runner/index.ts';
import type { Chats, RunnerPorts } from '../src/turns/runner/ports.ts';
import { memoryBoard } from './card-board.ts';
import { memoryChat } from './chat-host.ts';
import { manualClock } from './clock.ts';
import { unjudged } from './unjudged.ts';

export { memoryBoard };

export function memoryStorage(): KeyValueStorage {
  const values = new Map<string, string>();
  return {
    get length() {
      return values.size;
    },
    key: (index) => [...values.keys()][index] ?? null,
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: (key) => void values.delete(key),
    clear: () => values.clear(),
  };
}

export const RAN: RanTurn = { ok: true, text: 'Hecho', tokens: 0, trabajadoMs: 0, actions: [], abortReason: null };
const FAILED: FailedTurn = { ok: false, error: 'Caído' };

export interface AskedTurn {
  request: TurnRequest;
  /** How the engine answers it. */
  answer(text: string, more?: Partial<RanTurn>): Promise<void>;
  fail(error: string, more?: Partial<FailedTurn>): Promise<void>;
}

type Chat = ReturnType<typeof memoryChat>;

export interface Scripted extends Partial<RunnerPorts> {
  /** Replaces single functions of the real one; an empty record keeps it whole. Without it, every reply counts. */
  outcome?: Partial<ReplyOutcome>;
}

/**
 * The whole runner over chats in memory, with a clock that the test moves and an engine that it plays.
 * `scripted` replaces single ports.
 */
export function openRunner({ outcome = unjudged, ...ports }: Scripted = {}, clock = manualClock()) {
  const storage = ports.storage ?? memoryStorage();
  const open: Chat[] = [];
  const asked: AskedTurn[] = [];
  const toasts: string[] = [];
  const sent: [name: string, ...args: unknown[]][] = [];

  function requestTurn(request: TurnRequest): Promise<TurnAnswer> {
    return new Promise((resolve) => {
      async function settle(answer: TurnAnswer): Promise<void> {
        resolve(answer);
        await clock.advance(0);
      }
      asked.push({
        request: structuredClone(request),
        answer: (text, more) => settle({ ...RAN, text, ...more }),
        fail: (error, more) => settle({ ...FAILED, error, ...more }),
      });
    });
  }

  /** What a test does not script answers nothing, and is noted in `sent`. */
  const scripted: Partial<Api> = {
    webMode: false,
    webExecutionBlocked: () => false,
    usageGet: async () => ({ claude: null }) as UsageSnapshot,
    ...ports.api,
  };
  const api = new Proxy(scripted, {
    get: (known, name: string) => Reflect.get(known, name) ?? ((...args: unknown[]) => void sent.push([name, ...args])),
  }) as Api;

  const chats: Chats = {
    all: () => open.map(({ host }) => host),
    manager: () => undefined,
    ownFolder: (host) => host.folder(),
    hasWorkspaceFolder: () => true,
    hasRunFolder: async () => true,
    isPasting: () => false,
    index: () => [],
    saveClosed: async () => true,
    _convFinalizing: new Map(),
  };

  const runner = createRunner({
    clock,
    isBoardOnDisk: () => true,
    storage,
    chats,
    models: {
      appModel: () => 'claude-opus-5',
      appModelSettled: async () => {},
      displayName: (model) => model,
      judge: () => ({ model: 'claude-haiku-4-5', isSmall: true }),
      claudeModels: () => [{ id: 'claude-opus-5', name: 'Opus 5' }],
      emailOf: () => 'abcdefgh@ejemplo.es',
    },
    board: memoryBoard(),
    cardLines: {
      kbConfirmaLineaDeTarjetas() {},
      lineaSinGuardar: () => 0,
      reintentaGuardarLinea() {},
      kbLineasPendientes() {},
    },
    newcomers: { add() {}, isKnown: () => true },
    cards: { kbEnRevision: ({ column }) => column === 'review', kbCardWorking: () => false, kbStopCard() {} },
    directives: [],
    rules: { active: () => [], tail: () => '' },
    cardClaims: { kbReclamaHechas() {}, kbCierreSiTarjetas: () => '' },
    runSubtask: async () => null,
    isShared: () => false,
    ownersWords: async () => null,
    nuevaClaveLinea: createReviewStore({ storage, clock }).nuevaClaveLinea,
    requestTurn,
    repaintOverview() {},
    toast: (text) => void toasts.push(text),
    logError() {},
    showWorking() {},
    onNextFrame: (run) => run(),
    isWeb: false,
    onOnline() {},
    ...ports,
    api,
  });
  Object.assign(runner.outcome, outcome);

  return {
    runner,
    clock,
    storage,
    /** The chats as the runner knows them; a test may replace a member. */
    chats,
    toasts,
    /** The calls of `api` that no test scripted. */
    sent,
    /** The requests so far, oldest first. */
    asked,
    chat(history: ChatMessage[] = [], convId: string | null = `c${open.length + 1}`): Chat {
      const chat = memoryChat(history, convId, clock, storage);
      open.push(chat);
      return chat;
    },
    /** Sends a text as if the user typed it. */
    async write({ host, composer }: Chat, text: string) {
      Object.assign(composer, { text });
      const result = await runner.queue.sendMessage(host);
      await clock.advance(0);
      return result;
    },
  };
}

/** Opens a chat as a new page finds it on disk and in page storage. */
export function openStored(
  opened: Pick<ReturnType<typeof openRunner>, 'chat' | 'storage'>,
  convId: string | null,
  onDisk: Conversation | undefined,
): Chat {
  const stored = structuredClone(onDisk);
  const chat = opened.chat(stored?.messages, convId);
  const { host, panel } = chat;
  host.setStopMark(Boolean(stored?.userStopped));
  host.setPlan(stored?.planLargo);
  if (stored?.pendingContinue) {
    host.setPendingContinuation({ acts: stored.pendingActs ?? [], dirs: stored.pendingDirs ?? [] });
  }
  const queue = restoredQueue(storedQueue(opened.storage, convId ?? '') ?? [], [], host.history());
  panel.queue = queue.map((msg) => ({ msg }));
  return chat;
}

/** The application ends, and a new page opens the chat and goes on with it. Nothing of the old one does. */
export function restart(
  { clock, storage }: Pick<ReturnType<typeof openRunner>, 'clock' | 'storage'>,
  { panel, disk }: Pick<Chat, 'panel' | 'disk'>,
  ports?: Scripted,
) {
  const opened = openRunner({ ...ports, storage }, manualClock(clock.now()));
  const { runner } = opened;
  const chat = openStored(opened, panel.convId, disk.chats.get(panel.convId ?? ''));
  const { host } = chat;
  Object.assign(chat.disk, disk);
  for (const part of [runner.failures, runner.limits, runner.watches]) part.start();
  opened.clock.after(waits.drainAfterLoad, () => void runner.queue.panelDrainOne(host));
  runner.resume.maybeResume(host);
  return { ...opened, ...chat, chat };
}
