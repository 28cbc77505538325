// The whole application but for its window: the real start, stores, page storage, engine and agent CLIs, and the page's
// own road of a chat, which draws nothing.
import { EventEmitter } from 'node:events';
import { startModels } from '../src/accounts/page/index.ts';
import { createContext } from '../src/app/main/context.ts';
import { menuPorts, runMain } from '../src/app/main.ts';
import { directives } from '../src/app/page/directives.ts';
import { systemClock } from '../src/base/clock.ts';
import { httpsClient } from '../src/base/main/https.ts';
import type { Services } from '../src/base/main/services.ts';
import type { KeyValueStorage } from '../src/base/storage.ts';
import { createApi } from '../src/bridge/api.ts';
import { abortMessage } from '../src/chat/page/index.ts';
import { outside as outsideOfChat } from '../src/chat/page/outside.ts';
import type { ChatHost } from '../src/conversations/live/host.ts';
import { agentHost } from '../src/conversations/page/agent-host.ts';
import { addChat, type ChatPanel, chatState, convOf, type Neighbours } from '../src/conversations/page/index.ts';
import { outside as outsideOfChats } from '../src/conversations/page/panels/outside.ts';
import { drainSoon, restoreQueue } from '../src/conversations/page/record/queue.ts';
import { readStoredHistory } from '../src/conversations/page/record/stored-history.ts';
import * as rules from '../src/rules/page/index.ts';
import { shareView } from '../src/sharing/page/index.ts';
import { createPageStorage, type StorageLog } from '../src/shell/main/storage.ts';
import { taskView, turnRunner } from '../src/turns/page/index.ts';
import { outside as outsideOfTurns } from '../src/turns/page/outside.ts';
import { runnerPorts } from '../src/turns/page/runner-ports.ts';
import { createRunner } from '../src/turns/runner/index.ts';
import { updateLock } from '../src/updates/page/index.ts';
import { outside as outsideOfVault } from '../src/vault/page/outside.ts';
import { outside as outsideOfWorkspaces } from '../src/workspaces/page/outside.ts';
import { memoryChat } from './chat-host.ts';
import { testContext } from './context.ts';
import { pointAtRoot } from './profile.ts';
import { memoryBoard } from './runner.ts';
import { restUpkeep } from './upkeep.ts';
import type { World } from './world.ts';

/** What a chat asks of its window, or only matters there. */
const OF_WINDOW = [
  'acceptEarlierLines',
  'clearDraft',
  'clearProgress',
  'clearStatus',
  'draft',
  'draw',
  'drawLines',
  'drawQueued',
  'focus',
  'lockQueued',
  'releaseQueued',
  'removeQueued',
  'saveLayout',
  'setBusy',
  'setRunningTask',
  'showNews',
  'showRest',
  'showStatus',
  'showStopLine',
  'showStopping',
  'undraw',
  'warn',
] satisfies (keyof ChatHost)[];

/** The board's document is a matter of the window, which reads it at its start. */
const board = {
  ...memoryBoard(),
  // These members follow the spread of `memoryBoard()`, so they win over whatever it gives under
  // the same names.
  isLoaded: () => false,
  activeCards: () => [],
  kbSeguirCaret() {},
  kbEmbedEl: () => null,
  kbTrasEscribir() {},
  kbCuraTarjetasPendientes() {},
  pendingLineCheck: () => null,
} satisfies Neighbours['board'];

/**
 * Answers for the features that do not run here. Most do nothing or give the empty value of their
 * kind. `share` keeps what `shareView` has, except that nothing counts as shared.
 */
const idleNeighbours = {
  board,
  managerView: { showList() {}, scheduleRenderZuvBoard() {} },
  loops: { list: () => [], isRunning: () => false },
  share: { ...shareView, isShared: () => false, shareOf: () => null, ownersWords: async () => null },
  telegram: { openWindow() {}, turnOver() {} },
  cards: {
    kbRunCards() {},
    kbStopCard() {},
    kbCardsGone() {},
    kbCardWorking: () => false,
    kbCardFase: () => ({ fase: 'ninguna', motivo: '', hasta: 0 }),
    // Has to run the pass and hand back its result. A function that does nothing, like its
    // neighbours, would drop the work it is given.
    inOnePass: (pass) => pass(),
    kbEnRevision: () => false,
    religaLineasDelVigilante() {},
    resumenSinMotivo: (summary) => summary,
  } satisfies Neighbours['cards'],
  cardClaims: { kbReclamaHechas() {}, kbCierreSiTarjetas: () => '' },
  cardLines: {
    lineaSinGuardar: () => 0,
    reintentaGuardarLinea() {},
    kbLineasPendientes() {},
    kbConfirmaLineaDeTarjetas() {},
  },
};

/**
 * Keeps the items in memory and writes every change through to the log, which is read just once,
 * at the start. The length of a change tells its kind: `[key, value]` sets, `[key]` removes and
 * `[]` clears.
 */
function storageOver(log: StorageLog): KeyValueStorage {
  const items = new Map(log.read());
  return {
    get length() {
      return items.size;
    },
    // The order is that of the first insertion, and a new value for an existing key keeps its
    // place. An index past the end gives null.
    key: (index) => [...items.keys()][index] ?? null,
    getItem: (key) => items.get(key) ?? null,
    setItem(key, value) {
      items.set(key, value);
      log.change([key, value]);
    },
    // Removing a key that is absent logs nothing, while `clear` logs even when there was nothing
    // to clear.
    removeItem(key) {
      if (items.delete(key)) log.change([key]);
    },
    clear() {
      items.clear();
      log.change([]);
    },
  };
}

/** Ends the choice of the world before: a `claude` that it finds late would be taken for that of the next. */
let choiceEnds = async () => {};

/** The page's features keep their state in their modules, so one that starts ends the one before it. */
export async function startHeadless(world: World, changes: Partial<Services> = {}) {
  await choiceEnds();
  // Ends their saves, which would reach the new store: without a history they have nothing to save.
  for (const panel of chatState.panels.splice(0)) Object.assign(panel, { _disposed: true, convId: null, history: [] });
  pointAtRoot(world);
  // What asks whether a view is seen finds no markup, and nobody clicks.
  Object.assign(globalThis, { document: { getElementById: () => null, addEventListener() {} } });
  // `changes` comes last, so a test can replace the clock or the https client. A replaced clock
  // reaches only the services: the page and its api are given `systemClock` below.
  const given = { clock: systemClock, https: httpsClient, ...changes };
  const { services, modes, profile, shell } = testContext({ world, services: given });
  const context = createContext(services, { modes, profile, rootPreset: {} }, shell, menuPorts);
  restUpkeep(context);
  await runMain(context, new EventEmitter());
  // Kept for the next start, which awaits it before anything else. A start that fails earlier
  // leaves the former one in place.
  choiceEnds = context.agents.choice.esperaEleccionClaude;
  const { receiver } = context.registry;
  const [window] = shell.created;
  if (!window) throw new Error('The application has opened no window.');

  // Wraps a call as one from the main frame of the window. Cloning the arguments does what
  // Electron's channel does: a function among them throws, and later changes by the page do not
  // reach the main process.
  const message = (channel: string, args: unknown[]) => ({
    channel,
    args: structuredClone(args),
    sender: { window, mainFrame: true, url: window.url },
  });
  const events = new EventEmitter();
  // From here on, what the main process sends goes to the page's listeners. The properties of the
  // former `send` are copied onto the new function, but the former one is no longer called. What
  // was sent during `runMain` does not pass through here.
  window.send = Object.assign(
    (channel: string, ...value: unknown[]) => void events.emit(channel, ...value),
    window.send,
  );
  const api = createApi(
    {
      arguments: [],
      // Answers are cloned as well as arguments, so page and main process never share an object
      // through `invoke` or `call`.
      invoke: async (channel, args) => structuredClone(await receiver.invoke(message(channel, args))),
      send: (channel, args) => receiver.send(message(channel, args)),
      call: (channel, args) => structuredClone(receiver.call(message(channel, args))),
      // Each listener gets its own copy, and only of the first value that follows the channel.
      listen: (channel, listener) => void events.on(channel, (value) => listener(structuredClone(value))),
    },
    systemClock,
  );
  const storage = storageOver(createPageStorage(services, profile));
  const page = { api, storage, clock: systemClock };
  const aroundTurns = { ...idleNeighbours, directives, rules: rules.ruleBook, runSubtask: async () => null };
  const turnContext = async () => '';
  const neighbours = { updates: updateLock, ...aroundTurns, turnContext, turns: turnRunner, tasks: taskView };
  // Filled in place, because the page's modules hold these very objects. A later start overwrites
  // the api and storage of the world before.
  for (const outside of [outsideOfChat, outsideOfChats, outsideOfTurns, outsideOfVault, outsideOfWorkspaces]) {
    Object.assign(outside, page, neighbours, { subtaskModel: () => '' });
  }
  startModels(page, { turns: turnRunner, updateAllPills() {} });
  rules.start(page);
  const toasts: string[] = [];
  // The real ports come first, and those that would need a window are replaced after them.
  const runner = createRunner({
    ...runnerPorts(),
    // The data root is the user's own.
    newcomers: { add() {}, isKnown: () => true },
    toast: (text) => void toasts.push(text),
    showWorking() {},
    // No frame is drawn here, so the work runs at once, inside the call.
    onNextFrame: (run) => run(),
    onOnline() {},
  });
  // Cannot be part of the loop above, since the runner does not exist until now.
  outsideOfTurns.runner = runner;
  for (const part of [runner.failures, runner.limits, runner.watches]) part.start();
  // The load is awaited before `Object.assign` runs, so the list and its flag are set together and
  // nobody sees the flag without the conversations.
  Object.assign(chatState, { conversations: await api.convLoad(), _convsLoaded: true });
  await api.isLoggedIn();
  await runner.leftTurns.load();
  // Told last, when the api listens, the conversations are in and the runner has started, so what
  // the main process sends in reply finds a page that can take it.
  window.emit('load-finished');
  api.pageReady();

  /** Opens a chat as the page does in a panel. */
  async function openChat(convId: string) {
    const { host: inMemory, composer, panel: live } = memoryChat([], convId);
    const panel = live as ChatPanel;
    // Built in layers, where the later wins: the page's real host, then the `OF_WINDOW` members
    // from the one in memory, then the panel itself.
    const host = {
      ...agentHost(panel),
      ...Object.fromEntries(OF_WINDOW.map((name) => [name, inMemory[name]])),
      panel,
      isLive: false,
    };
    addChat(host);
    // The panel is listed before its history is read, so it is already visible to others during
    // that wait, and the next start can find and dispose of it.
    chatState.panels.push(panel);
    panel.model = convOf(convId)?.model ?? null;
    // Has to be there before the next lines: `devuelveLoteViejo` works on this very array, and the
    // queue is restored before it is drained.
    panel.history = await readStoredHistory(convId);
    turnRunner.devuelveLoteViejo(panel.history, convId);
    restoreQueue(panel, convId);
    drainSoon(panel, convId);
    runner.resume.maybeResume(host);
    return {
      host,
      panel,
      write(text: string) {
        composer.text = text;
        return runner.queue.sendMessage(host);
      },
      /** Stops the agent as ✕ does. */
      stop: () => abortMessage(panel),
      // Read anew at each call, so it shows the history as it is then, without hidden and system
      // messages.
      texts: () => panel.history.filter(({ _hidden, _system }) => !_hidden && !_system).map(({ content }) => content),
    };
  }

  return { context, api, storage, runner, toasts, openChat };
}
