// A computer on which the application starts with a data root: the real start, stores and page storage, and the page's
// board, list of workspaces and loops, which nobody draws.
import { createBoardService } from '../src/board/main/index.ts';
import { createAnswerer, type Reply } from '../src/board/main/thread/questions.ts';
import { createBoardSession } from '../src/board/session/index.ts';
import { createApi } from '../src/bridge/api.ts';
import { createLoopFiles } from '../src/loops/main/files.ts';
import { readFirstList } from '../src/workspaces/first-list.ts';
import { registerExport } from '../src/workspaces/main/export/index.ts';
import { PICK } from '../src/workspaces/main/first-run/boxes.ts';
import { adoptChosen, createKnown, dataRoot, type RootPorts, resolveDataRoot } from '../src/workspaces/main/index.ts';
import { registerKnown } from '../src/workspaces/main/known/index.ts';
import { registerRoot } from '../src/workspaces/main/root-channels.ts';
import { createNewcomers } from '../src/workspaces/newcomers/index.ts';
import { settle } from '../src/workspaces/settle.ts';
import { createStartState } from '../src/workspaces/start-state.ts';
import type { Writer } from '../src/workspaces/writer/context.ts';
import { kbUiEnviaADisco, sendAtStart } from '../src/workspaces/writer/send.ts';
import { createWriterState } from '../src/workspaces/writer-state.ts';
import { testContext } from './context.ts';
import { storeOn } from './conversations.ts';
import { openLoops } from './loops.ts';
import { memoryStorage } from './runner.ts';
import type { World } from './world.ts';

/** By then every save is on the disk, and nobody has looked yet whether the drive still answers. */
const SAVED = 4000;

export const newComputer = (profile: string) => ({ profile, storage: memoryStorage() });

export type Computer = ReturnType<typeof newComputer>;

interface User {
  /** The folder that he has picked in the menu. */
  chosen?: string;
  /** The one that he shows when he is asked where his data root is. */
  renamed?: string;
  /** He lets in what is new here. Else he wants to be asked later. */
  saysYes?: boolean;
}

/** Starts the application. */
export async function startOn(
  world: World,
  { profile, storage: stored }: Computer,
  { chosen, renamed = '', saysYes = false }: User = {},
) {
  const context = testContext({ world: { ...world, profile } });
  const { clock } = context;
  const { dialogs } = context.shell;
  dialogs.message.mockImplementation(async ({ buttons }) => buttons.indexOf(PICK));
  dialogs.pickFolder.mockResolvedValue(renamed);
  let reply: Reply | undefined;
  const board = createBoardService(context, (options) => {
    const answer = createAnswerer(options);
    return (call, args) => (reply = answer(call, args));
  });
  const ports = { ensureGlobalSkills() {}, rebasa: board.rebasa } as Partial<RootPorts> as RootPorts;
  if (chosen) adoptChosen(context, ports, chosen);
  await resolveDataRoot(context, ports, {});
  const main = { ...context, known: createKnown(context) };
  const { store: chats } = storeOn(context);
  const loopFiles = createLoopFiles(main);
  context.registry.handle('loops:load', (folders) => loopFiles.load(folders));
  context.registry.handle('loops:save', (request) => loopFiles.save(request));
  registerRoot(main, ports);
  registerKnown(main, main.known, {
    movableSkills: async () => [],
    foreignSkills: async () => [],
    welcomeRoot() {},
  });
  registerExport(main, chats, ports);
  board.register(chats);

  /** What the page has asked the main process. */
  const asked = new Set<unknown>();
  const noteAsked = <Answer>(answer: Answer): Answer => {
    asked.add(answer);
    return answer;
  };

  /** Lets everything that waits come to its end. */
  async function rest(): Promise<void> {
    do {
      const answers = [...asked];
      asked.clear();
      await Promise.allSettled(answers);
      await clock.advance(SAVED);
    } while (asked.size > 0);
    if (!(await chats.caughtUp())) throw new Error('The chats were not saved.');
  }

  const line = {
    arguments: [],
    send() {},
    listen() {},
    invoke: (channel: string, args: unknown[]) => noteAsked(context.invoke(channel, ...structuredClone(args))),
    /** The page stands still until the store has answered. */
    call(channel: string, args: unknown[]) {
      reply = undefined;
      const answer = noteAsked(context.call(channel, ...args));
      return reply ? (reply as Reply).answer : answer;
    },
  };
  const api = createApi(line as unknown as Parameters<typeof createApi>[0], clock);
  const showToast = () => {};
  const state = createStartState();
  const storage = settle({ api, clock, storage: stored, showToast }, state);
  await Promise.all(asked);
  const page = { api, clock, storage, showNews() {} };
  const writer: Writer = {
    ...page,
    showToast,
    state: createWriterState(),
    start: state,
    live: { WORKSPACES: [], activeWsId: null },
    listReplaced() {},
  };
  sendAtStart(writer);
  Object.assign(writer.live, readFirstList(writer, state));
  const session = createBoardSession({
    ...page,
    screen: { repaint() {}, syncEmbeds() {}, isShown: () => true, isEditing: () => false, refreshEditor() {} },
    chats: { areLoaded: () => true, inMemory: () => [], save: () => true, redrawPurged() {} },
    rebase: state._zuvRebase,
    flushLayout() {},
    releaseCardModels() {},
    cardsGone() {},
    toast() {},
    logError() {},
  });
  session.restauraTableroDelDisco();
  session.flushAtStart();
  await api.convLoad();
  const workspaces = () => writer.live.WORKSPACES;
  const newcomers = createNewcomers({
    ...page,
    api: { wsMeet: api.wsMeet, wsDecide: api.wsDecide, linkProjects: async () => ({ ok: true }) },
    workspaces,
    isRootKnown: () => state.isRootKnown,
    canAsk: () => true,
    ask: async () => (saysYes ? 'yes' : 'later'),
    toast() {},
  });
  const { list: loops } = await openLoops({
    clock,
    api: { loopsLoad: api.loopsLoad, loopsSave: api.loopsSave },
    ports: { storage, workspaces, newcomers },
  });
  newcomers.meet();

  /** Saves what has changed in the board, the list of workspaces and the loops. */
  async function save(): Promise<void> {
    session.saveKanban();
    storage.setItem('workspaces', JSON.stringify(writer.live.WORKSPACES));
    kbUiEnviaADisco(writer);
    newcomers.meet();
    await loops.saveLoops();
    await rest();
  }

  await rest();
  return {
    root: dataRoot.zuvRootPath ?? '',
    api,
    clock,
    storage,
    board: session.live,
    layout: writer.live,
    loops,
    save,
    quit: () => context.shell.emit('will-quit'),
  };
}
