// The store of the data root's folder, and what the main process has learned from its board in this run.
import type { FSWatcher } from 'node:fs';
import { attempt } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, rootIsThere, zuvPaths } from '../../workspaces/main/index.ts';
import { purgedIds } from '../document.ts';
import type { StoredBoardDocument } from '../records.ts';
import { crearAlmacenKanban, type KanbanStore } from './store/index.ts';

export type BoardRead = { ok: true; value: StoredBoardDocument | null } | { ok: false; value?: undefined };

export interface BoardFolder {
  /** Undefined while no data root is set, and while it is away. */
  kbAlmacen(): KanbanStore | undefined;
  /** From the store's memory while the files are unchanged. Unless `mayLoad` is false, else from the disk. */
  readBoard(mayLoad?: boolean): BoardRead;
  /** The last board that was read, and when it was last found current. */
  known?: { board: StoredBoardDocument; at: number };
  /** The cards whose trash ran out or that a board records as purged. It only grows. */
  readonly purged: Set<string>;
  /** A board brought purged cards that no pass has applied to the chats yet. Cleared by the pass. */
  registerIsNew: boolean;
  /** The board files may have changed. Cleared by the chat filter. */
  filesTouched: boolean;
}

export function createBoardFolder(context: MainContext): BoardFolder {
  let open: { dir: string; store: KanbanStore; watcher?: FSWatcher } | undefined;

  function kbRegistroCargado(board: StoredBoardDocument | null): void {
    if (!board) return;
    const before = folder.purged.size;
    if (board !== folder.known?.board) for (const id of purgedIds(board)) folder.purged.add(id);
    if (folder.purged.size > before) folder.registerIsNew = true;
    folder.known = { board, at: context.services.clock.now() };
  }

  function watch(dir: string): FSWatcher {
    const watcher = context.services.fs.watch(dir, { persistent: false }, (_change, name) => {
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

  function kbAlmacen(): KanbanStore | undefined {
    if (!dataRoot.zuvRootPath) return undefined;
    if (!rootIsThere(context)) {
      unwatch();
      return undefined;
    }
    const dir = zuvPaths(dataRoot.zuvRootPath).data;
    if (open?.dir !== dir) {
      const { fs, platform, clock } = context.services;
      unwatch();
      open = {
        dir,
        store: crearAlmacenKanban({ fs, platform, dir, now: () => clock.now(), alCargar: kbRegistroCargado }),
      };
    }
    open.watcher ??= attempt(() => watch(dir));
    return open.store;
  }

  function readBoard(mayLoad = true): BoardRead {
    const store = kbAlmacen();
    const last = store?.ultimo();
    const read = last ? { ok: true, value: last.value } : mayLoad ? store?.load() : undefined;
    if (!read?.ok) return { ok: false };
    kbRegistroCargado(read.value);
    return { ok: true, value: read.value };
  }

  const folder: BoardFolder = { kbAlmacen, readBoard, purged: new Set(), registerIsNew: false, filesTouched: false };
  return folder;
}
