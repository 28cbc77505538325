// The store of the data root's folder, and what the main process has learned from its board in this run.
import type { FSWatcher } from 'node:fs';
import { join } from 'node:path';
import { attempt, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, rootIsThere, zuvPaths } from '../../workspaces/main/index.ts';
import { purgedIds } from '../document.ts';
import type { BoardOutline } from '../outline.ts';
import { andThen, type Later, unlessFailed } from './later.ts';
import { crearAlmacenKanban } from './store/index.ts';
import { openThread } from './thread/client.ts';
import { type Call, createAnswerer, type Questions, type Reply } from './thread/questions.ts';

export type BoardRead = { ok: true; value: BoardOutline | null } | { ok: false; value?: undefined };

export interface BoardFolder {
  /** False while no data root is set, and while it is away. */
  isThere(): boolean;
  /** One question after the other. Undefined while the folder is not there. */
  ask<C extends Call>(call: C, ...args: Parameters<Questions[C]>): Later<ReturnType<Questions[C]> | undefined>;
  /** When every question until now has its answer. */
  settled(): Promise<void>;
  /** From the store's memory while the files are unchanged. Unless `mayLoad` is false, else from the disk. Never fails. */
  readBoard(mayLoad?: boolean): Later<BoardRead>;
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
}

interface OpenStore {
  dir: string;
  ask(call: Call, args: unknown[]): Later<Reply | undefined>;
  settled(): Promise<void>;
  watcher?: FSWatcher;
  /** The board as the store told it last. */
  outline?: BoardOutline | null;
}

export function createBoardFolder(context: MainContext): BoardFolder {
  const { fs, platform, clock, folders } = context.services;
  const rootAnswers = () => rootIsThere(context);
  const optionsFor = (dir: string) => ({ fs, platform, dir, now: clock.now });
  let open: OpenStore | undefined;

  /** Only a built application has the thread's script. Anything else keeps the store in its own thread. */
  function openStore(dir: string): OpenStore {
    const script = join(folders.application, 'board-store.cjs');
    if (!fs.existsSync(script)) return { dir, ask: createAnswerer(optionsFor(dir)), settled: async () => {} };
    const { ask, settled } = openThread(script, { dir }, (failure) => {
      context.logError(`board store ended: ${messageOf(failure)}`);
    });
    return { dir, ask: (call, args) => ask(rootAnswers, call, args), settled };
  }

  function watch(dir: string): FSWatcher {
    const watcher = fs.watch(dir, { persistent: false }, (_change, name) => {
      if (!name || name.startsWith('kanban.json')) folder.filesTouched = true;
    });
    return watcher.on('error', () => watcher.close());
  }

  /** The folder that comes back is another one to the system, so it is watched anew. */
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
    const dir = zuvPaths(dataRoot.zuvRootPath).data;
    if (open?.dir !== dir) {
      unwatch();
      open = openStore(dir);
    }
    open.watcher ??= attempt(() => watch(dir));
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
    ask<C extends Call>(call: C, ...args: Parameters<Questions[C]>) {
      const store = currentStore();
      const answer = store && andThen(store.ask(call, args), (reply) => take(store, reply));
      return answer as Later<ReturnType<Questions[C]> | undefined>;
    },
    settled: async () => open?.settled(),
    readBoard(mayLoad = true) {
      const look = () =>
        andThen(folder.ask('look', mayLoad), (isCurrent): BoardRead => {
          if (!isCurrent || open?.outline === undefined) return { ok: false };
          if (folder.known && open.outline) folder.known.at = clock.now();
          return { ok: true, value: open.outline };
        });
      return unlessFailed(look, () => ({ ok: false }) as const);
    },
    unlist(deleted) {
      const dir = currentStore()?.dir;
      return dir === undefined ? undefined : crearAlmacenKanban(optionsFor(dir)).unlist(deleted);
    },
    purged: new Set(),
    registerIsNew: false,
    onNewRegister() {},
    filesTouched: false,
  };
  return folder;
}
