// The channels through which the page reads and writes the board, the layout and the undo photos.
import { attempt, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { LayoutSaveRequest, NoRootYet, ReadOnly, Written } from '../../workspaces/stored.ts';
import type { BoardSaveRequest } from '../channels.ts';
import { waits } from '../waits.ts';
import type { BoardFolder } from './folder.ts';
import type { Passes } from './purge/pass.ts';
import type { KanbanStore } from './store/index.ts';

interface Parts {
  folder: BoardFolder;
  passes: Passes;
  kbProgramaPurga(): void;
  kbResincroniza(): void;
}

/** A failed read must never be taken for a missing file. */
const unread = (why: string): ReadOnly => ({ ok: false, readOnly: true, why });

const unwritten = (error: string) => ({ ok: false, error }) as const;

export function serveBoard({ registry, services }: MainContext, parts: Parts): void {
  const { folder, passes, kbProgramaPurga, kbResincroniza } = parts;

  function ask<Reply, Failed>(
    question: (store: KanbanStore) => Reply,
    failed: (message: string) => Failed,
  ): Reply | Failed | NoRootYet {
    try {
      const store = folder.kbAlmacen();
      return store ? question(store) : { ok: false, pending: true };
    } catch (failure) {
      return failed(messageOf(failure));
    }
  }

  /** Makes up for what a published save left undone. Reading a document again repairs its main copy. */
  function complete({ dirsync, partial }: Written, readAgain: () => unknown): void {
    if (dirsync === false) kbResincroniza();
    if (partial) services.clock.after(waits.repair, () => attempt(readAgain));
  }

  const saveBoard = (request: BoardSaveRequest) =>
    ask((store) => {
      const answer = store.save(request ?? {});
      if (!answer.ok) return answer;
      // A pass that is on its way through the chats follows the newest board.
      attempt(() => folder.readBoard(false));
      kbProgramaPurga();
      complete(answer, () => store.load());
      return answer;
    }, unwritten);

  const saveLayout = (request: LayoutSaveRequest) =>
    ask((store) => {
      const answer = store.saveUi(request ?? {});
      if (answer.ok) complete(answer, () => store.loadUi());
      return answer;
    }, unwritten);

  registry.handleSync('kb:recuerdo-save', (photo) => ask((store) => store.guardaRecuerdo(photo), unwritten));
  registry.handleSync('kb:recuerdo-load', () => attempt(() => folder.kbAlmacen()?.leeRecuerdo()) ?? null);
  registry.handleSync('kb:load-sync', () => ask((store) => store.load(), unread));
  registry.handleSync('kb:save-sync', saveBoard);
  registry.handle('kb:save', saveBoard);
  registry.handleSync('ui:load-sync', () => ask((store) => store.loadUi(), unread));
  registry.handleSync('ui:save-sync', saveLayout);
  registry.handle('ui:save', saveLayout);
  registry.handle('kb:purge', async () => {
    try {
      if (!folder.kbAlmacen()) return { ids: [], pending: true };
      const list = await passes.kbPurgaEnSerie();
      kbProgramaPurga();
      return list;
    } catch (failure) {
      return { ids: [], error: messageOf(failure) };
    }
  });
}
