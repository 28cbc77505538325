// The channels through which the page reads and writes the board, the layout and the undo photos.
import { attemptAsync, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { LayoutSaveRequest, NoRootYet, ReadOnly, Written } from '../../workspaces/stored.ts';
import type { BoardSaveRequest } from '../channels.ts';
import { waits } from '../waits.ts';
import type { BoardFolder } from './folder.ts';
import type { Passes } from './purge/pass.ts';
import type { Call, Questions } from './thread/questions.ts';

interface Parts {
  folder: BoardFolder;
  passes: Passes;
  /**
   * Plans the next pass; called after a published board save and after a pass that the page asked
   * for.
   */
  kbProgramaPurga(): void;
  /**
   * Takes over the folder flush that a published save could not finish.
   */
  kbResincroniza(): void;
}

/** The answer to a failed read, which must never be taken for a missing file. */
const unread = (why: string): ReadOnly => ({ ok: false, readOnly: true, why });

/**
 * The `pending` mark tells a root that is not there yet from a failure, which carries `error` or
 * `readOnly` instead.
 */
const NO_ROOT: NoRootYet = { ok: false, pending: true };

/**
 * `as const` keeps `ok` the literal false, so that a check of `answer.ok` narrows the answer to a
 * published save.
 */
const unwritten = (error: string) => ({ ok: false, error }) as const;

/**
 * The sync and async channels of a save share one function, so the follow-up work is the same
 * whichever the page uses.
 */
export function serveBoard({ registry, services }: MainContext, parts: Parts): void {
  const { folder, passes, kbProgramaPurga, kbResincroniza } = parts;

  // Turns both ways of getting no result into an answer for the page: an empty one becomes
  // `NO_ROOT`, and a throw goes through `failed`, which is `unread` for loads and `unwritten` for
  // saves.
  async function ask<C extends Call, Failed>(
    failed: (message: string) => Failed,
    call: C,
    ...args: Parameters<Questions[C]>
  ): Promise<ReturnType<Questions[C]> | Failed | NoRootYet> {
    try {
      // The `await` has to stay inside the `try`, or a rejected question would pass the `catch` by
      // and reach the channel.
      return (await folder.ask(call, ...args)) ?? NO_ROOT;
    } catch (failure) {
      return failed(messageOf(failure));
    }
  }

  /** Makes up for what a published save left undone. Reading a document again repairs its main copy. */
  function complete({ dirsync, partial }: Written, readAgain: 'load' | 'loadUi'): void {
    // Compares with false because an answer without the field reports no failed flush.
    if (dirsync === false) kbResincroniza();
    if (partial) services.clock.after(waits.repair, () => attemptAsync(() => folder.ask(readAgain)));
  }

  async function saveBoard(request: BoardSaveRequest) {
    const answer = await ask(unwritten, 'save', request ?? {});
    if (answer.ok) {
      // The saved board may bring new tombstones, which changes when the next pass is due. A
      // layout has none, so `saveLayout` skips this.
      kbProgramaPurga();
      complete(answer, 'load');
    }
    return answer;
  }

  async function saveLayout(request: LayoutSaveRequest) {
    const answer = await ask(unwritten, 'saveUi', request ?? {});
    if (answer.ok) complete(answer, 'loadUi');
    return answer;
  }

  registry.handleSync('kb:recuerdo-save', (photo) => ask(unwritten, 'guardaRecuerdo', photo));
  // No photo, no root and a failed read all come out as null here.
  registry.handleSync('kb:recuerdo-load', async () => (await attemptAsync(() => folder.ask('leeRecuerdo'))) ?? null);
  registry.handleSync('kb:load-sync', () => ask(unread, 'load'));
  registry.handleSync('kb:save-sync', saveBoard);
  registry.handle('kb:save', saveBoard);
  registry.handleSync('ui:load-sync', () => ask(unread, 'loadUi'));
  registry.handleSync('ui:save-sync', saveLayout);
  registry.handle('ui:save', saveLayout);
  registry.handle('kb:news', async (base) => (await attemptAsync(() => folder.ask('news', base))) ?? null);
  registry.handle('kb:purge', async () => {
    try {
      // Carries an empty `ids`, so the page finds a list in each of the three answers of this
      // channel.
      if (!folder.isThere()) return { ids: [], pending: true };
      const list = await passes.kbPurgaEnSerie();
      kbProgramaPurga();
      return list;
    } catch (failure) {
      return { ids: [], error: messageOf(failure) };
    }
  });
}
