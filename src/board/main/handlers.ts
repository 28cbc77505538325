// The channels through which the page reads and writes the board, the layout and the undo photos.
import { attemptAsync, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { LayoutSaveRequest, NoRootYet, ReadOnly, Written } from '../../workspaces/stored.ts';
import type { BoardSaveRequest } from '../channels.ts';
import { waits } from '../waits.ts';
import type { BoardFolder } from './folder.ts';
import { andThen, type Later, unlessFailed } from './later.ts';
import type { Passes } from './purge/pass.ts';
import type { Call, Questions } from './thread/questions.ts';

interface Parts {
  folder: BoardFolder;
  passes: Passes;
  kbProgramaPurga(): void;
  kbResincroniza(): void;
}

/** A failed read must never be taken for a missing file. */
const unread = (why: string): ReadOnly => ({ ok: false, readOnly: true, why });

const NO_ROOT: NoRootYet = { ok: false, pending: true };

const unwritten = (error: string) => ({ ok: false, error }) as const;

export function serveBoard({ registry, services }: MainContext, parts: Parts): void {
  const { folder, passes, kbProgramaPurga, kbResincroniza } = parts;

  function ask<C extends Call, Failed>(
    failed: (message: string) => Failed,
    call: C,
    ...args: Parameters<Questions[C]>
  ): Later<ReturnType<Questions[C]> | Failed | NoRootYet> {
    const question = () => andThen(folder.ask(call, ...args), (answer) => answer ?? NO_ROOT);
    return unlessFailed(question, (failure) => failed(messageOf(failure)));
  }

  /** Makes up for what a published save left undone. Reading a document again repairs its main copy. */
  function complete({ dirsync, partial }: Written, readAgain: 'load' | 'loadUi'): void {
    if (dirsync === false) kbResincroniza();
    if (partial) services.clock.after(waits.repair, () => attemptAsync<unknown>(() => folder.ask(readAgain)));
  }

  const saveBoard = (request: BoardSaveRequest) =>
    andThen(ask(unwritten, 'save', request ?? {}), (answer) => {
      if (answer.ok) {
        kbProgramaPurga();
        complete(answer, 'load');
      }
      return answer;
    });

  const saveLayout = (request: LayoutSaveRequest) =>
    andThen(ask(unwritten, 'saveUi', request ?? {}), (answer) => {
      if (answer.ok) complete(answer, 'loadUi');
      return answer;
    });

  registry.handleSync('kb:recuerdo-save', (photo) => ask(unwritten, 'guardaRecuerdo', photo));
  registry.handleSync('kb:recuerdo-load', () => {
    const photos = () => andThen(folder.ask('leeRecuerdo'), (kept) => kept ?? null);
    return unlessFailed(photos, () => null);
  });
  registry.handleSync('kb:load-sync', () => ask(unread, 'load'));
  registry.handleSync('kb:save-sync', saveBoard);
  registry.handle('kb:save', saveBoard);
  registry.handleSync('ui:load-sync', () => ask(unread, 'loadUi'));
  registry.handleSync('ui:save-sync', saveLayout);
  registry.handle('ui:save', saveLayout);
  registry.handle('kb:purge', async () => {
    try {
      if (!folder.isThere()) return { ids: [], pending: true };
      const list = await passes.kbPurgaEnSerie();
      kbProgramaPurga();
      return list;
    } catch (failure) {
      return { ids: [], error: messageOf(failure) };
    }
  });
}
