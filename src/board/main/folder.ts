// The store of the data root's folder, and what the main process has learned from its board in this run.
import type { FSWatcher } from 'node:fs';
import { join } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../base/answer.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, rootIsThere, zuvPaths } from '../../workspaces/main/index.ts';
import { purgedIds } from '../document.ts';
import type { BoardOutline } from '../outline.ts';
import { crearAlmacenKanban } from './store/index.ts';
import { openThread } from './thread/client.ts';
import { type Call, createAnswerer, type Questions, type Reply } from './thread/questions.ts';
import type { StoreFolder } from './thread/worker.ts';

export type BoardRead = { ok: true; value: BoardOutline | null } | { ok: false; value?: undefined };

export interface BoardFolder {
  /** False while no data root is set, and while it is away. */
  isThere(): boolean;
  /** Asks the store, one question after the other. Undefined while the folder is not there. */
  ask<C extends Call>(call: C, ...args: Parameters<Questions[C]>): Promise<ReturnType<Questions[C]> | undefined>;
  /** Waits until every question so far has its answer. */
  settled(): Promise<void>;
  /**
   * Reads the board: from the store's memory while the files are unchanged, else from the disk, unless `mayLoad` is
   * false. Never fails.
   */
  readBoard(mayLoad?: boolean): Promise<BoardRead>;
  /** Takes the workspaces on a deleted folder out of the layout at once, for a start that has no page yet. */
  unlist(folder: string): string[] | undefined;
  /** The last board that was read, and when it was last found current. */
  known?: { board: BoardOutline; at: number };
  /** The cards whose trash ran out or that a board records as purged. It only grows. */
  readonly purged: Set<string>;
  /** A board brought purged cards that no pass has applied to the chats yet. Cleared by the pass. */
  registerIsNew: boolean;
  /** Runs when `registerIsNew` becomes true. */
  onNewRegister(): void;
  /** The board files may have changed. Cleared by the chat filter. */
  filesTouched: boolean;
  /** Runs whenever `filesTouched` is set anew, for each file that a save touches. */
  onFilesTouched(): void;
}

interface OpenStore extends StoreFolder {
  ask(call: Call, args: unknown[]): Promise<Reply | undefined>;
  settled(): Promise<void>;
  watcher?: FSWatcher;
  /** The board as the store told it last. */
  outline?: BoardOutline | null;
}

/** `answererFor` serves where the store has no thread of its own. */
export function createBoardFolder(context: MainContext, answererFor = createAnswerer): BoardFolder {
  const { fs, platform, clock, folders } = context.services;
  const options = { fs, platform, now: clock.now };
  const rootAnswers = () => rootIsThere(context);
  const lastSaveNamed = (name: string) => join(context.profile, `kanban-${sha256Hex(name).slice(0, 12)}.json`);
  /** The last save is kept apart for each data root, wherever that lies. Earlier versions named it by the root's path. */
  const placesOf = (dir: string): StoreFolder => ({
    dir,
    ...(dataRoot.rootId && { lastSave: lastSaveNamed(dataRoot.rootId), formerLastSave: lastSaveNamed(dir) }),
  });
  let open: OpenStore | undefined;

  /**
   * Opens the store of a folder. Only a built application has the thread's script. Anything else keeps the store in its
   * own thread.
   */
  function openStore(places: StoreFolder): OpenStore {
    const script = join(folders.application, 'board-store.cjs');
    if (!fs.existsSync(script)) {
      const answer = answererFor({ ...options, ...places });
      return { ...places, ask: async (call, args) => answer(call, args), settled: async () => {} };
    }
    const { ask, settled } = openThread(script, places, (failure) => {
      context.logError(`board store ended: ${messageOf(failure)}`);
    });
    return { ...places, ask: (call, args) => ask(rootAnswers, call, args), settled };
  }

  function watch(dir: string): FSWatcher {
    const watcher = fs.watch(dir, { persistent: false }, (_change, name) => {
      if (name && !name.startsWith('kanban.json')) return;
      folder.filesTouched = true;
      folder.onFilesTouched();
    });
    return watcher.on('error', () => watcher.close());
  }

  /** Ends the watch. A folder that comes back is another one to the system, so it is watched anew. */
  function unwatch(): void {
    if (!open?.watcher) return;
    attempt(() => open?.watcher?.close());
    open.watcher = undefined;
    folder.filesTouched = true;
  }

  function currentStore(): OpenStore | undefined {
    if (!dataRoot.zuvRootPath) return undefined;
    if (!rootAnswers()) {
      unwatch();
      return undefined;
    }
    const places = placesOf(zuvPaths(dataRoot.zuvRootPath).data);
    // A copied root gets an id of its own while it is being opened.
    if (open?.dir !== places.dir || open.lastSave !== places.lastSave) {
      unwatch();
      open = openStore(places);
    }
    open.watcher ??= attempt(() => watch(places.dir));
    return open;
  }

  function kbRegistroCargado(board: BoardOutline): void {
    const before = folder.purged.size;
    for (const id of purgedIds(board)) folder.purged.add(id);
    folder.known = { board, at: clock.now() };
    if (folder.purged.size === before || folder.registerIsNew) return;
    folder.registerIsNew = true;
    folder.onNewRegister();
  }

  function take(store: OpenStore, reply: Reply | undefined): unknown {
    if (reply?.outline !== undefined) store.outline = reply.outline;
    if (reply?.outline) kbRegistroCargado(reply.outline);
    return reply?.answer;
  }

  const folder: BoardFolder = {
    isThere: () => currentStore() !== undefined,
    async ask<C extends Call>(call: C, ...args: Parameters<Questions[C]>) {
      const store = currentStore();
      return store && (take(store, await store.ask(call, args)) as ReturnType<Questions[C]> | undefined);
    },
    settled: async () => open?.settled(),
    async readBoard(mayLoad = true) {
      const isCurrent = await attemptAsync(() => folder.ask('look', mayLoad));
      if (!isCurrent || open?.outline === undefined) return { ok: false };
      if (folder.known && open.outline) folder.known.at = clock.now();
      return { ok: true, value: open.outline };
    },
    unlist(deleted) {
      const dir = currentStore()?.dir;
      return dir === undefined ? undefined : crearAlmacenKanban({ ...options, ...placesOf(dir) }).unlist(deleted);
    },
    purged: new Set(),
    registerIsNew: false,
    onNewRegister() {},
    filesTouched: false,
    onFilesTouched() {},
  };
  return folder;
}
