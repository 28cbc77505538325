// Deleting a workspace with all its files, in three stages that may each fail and be asked again: the move closes the
// folder and takes it into the trash, the release opens its path again, the emptying deletes it for good.
import { resolve } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import { statusOf } from '../../../base/main/status.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { PurgeAnswer, PurgeOptions } from '../../channels.ts';
import type { AgentProcesses, DeletedRecords, TurnFolders } from '../ports.ts';
import { rootIsThere } from '../presence.ts';
import { dataRoot } from '../root.ts';
import { hasNoFilesLeft, purgeCompletely, resumePurge } from './complete.ts';
import { PurgeRefusal } from './failure.ts';
import { createHistoryCleaner } from './history.ts';
import { createJournals } from './journals.ts';
import { moveStage } from './move.ts';
import { entryRefusal, wsDentroR } from './paths.ts';
import type { Purger } from './purger.ts';
import { deleteOwned, sweepTrash, wsMovidaReal } from './trash.ts';

export interface WorkspacePurge {
  register(): void;
  /**
   * Finishes the page's deletions that were cut short, with the workspaces and their chats, or opens their folders
   * again. It belongs to the start, before the page reads anything, and never rejects.
   */
  finishInterrupted(): Promise<void>;
  /** Deletes the trash entries that no purge owns. Never rejects. */
  wsPapeleraBarre(): Promise<void>;
  /**
   * Whether a folder is closed, so that no turn may run there. Throws when the list of closed folders is broken, which
   * counts as closed.
   */
  wsPurgadaContiene(cwd: string): boolean;
}

type ChatDeletion = (folder: string) => Promise<unknown>;

type Stage = 'move' | 'release' | 'empty' | 'resume';

const MESSAGE_CAP = 200;

/** The stages that a request for each one lets settle first, on the same folder. */
const WAITS_FOR: Record<Stage, Stage[]> = {
  resume: ['move'],
  move: ['resume'],
  release: ['resume', 'move'],
  empty: ['resume', 'move'],
};

function failed(failure: unknown): PurgeAnswer {
  const message = messageOf(failure);
  return { ok: false, error: failure instanceof PurgeRefusal ? message : message.slice(0, MESSAGE_CAP) };
}

export function createWorkspacePurge(
  context: MainContext,
  turns: TurnFolders,
  agentProcesses: AgentProcesses,
  deleted: DeletedRecords,
): WorkspacePurge {
  const { services } = context;
  const journals = createJournals(context);
  const cleanHistory = createHistoryCleaner(services);
  const wsEnCurso = new Map<string, Promise<PurgeAnswer>>();
  /** Deleted folders whose chats are gone for good too, or belong to a new folder at that path. */
  const withoutChats = new Set<string>();
  let offerChatDeletion: (deleteChats: ChatDeletion) => void = () => {};
  /** The conversation store's own, once its channel is there. */
  const chatDeletion = new Promise<ChatDeletion>((resolve) => {
    offerChatDeletion = resolve;
  });

  function currentPurger(): Purger | undefined {
    const root = dataRoot.zuvRootPath;
    if (!root || !rootIsThere(context)) return undefined;
    return { services, journals, turns, agentProcesses, cleanHistory, root: resolve(root) };
  }

  function singleFlight(stage: Stage, folder: string, run: () => Promise<PurgeAnswer>): Promise<PurgeAnswer> {
    const key = `${stage} ${folder}`;
    const running = wsEnCurso.get(key);
    if (running) return running;
    const earlier = WAITS_FOR[stage].flatMap((other) => wsEnCurso.get(`${other} ${folder}`) ?? []);
    const begun = earlier.length > 0 ? Promise.all(earlier).then(run) : run();
    const answer = begun.catch(failed).finally(() => wsEnCurso.delete(key));
    wsEnCurso.set(key, answer);
    return answer;
  }

  function runStage(purger: Purger, stage: Stage, folder: string, work: () => unknown): Promise<PurgeAnswer> {
    return singleFlight(stage, folder, async () => {
      journals.check();
      let answer: PurgeAnswer = { ok: true };
      try {
        await work();
      } catch (failure) {
        if (!(failure instanceof PurgeRefusal)) throw failure;
        answer = failed(failure);
      }
      return wsMovidaReal(purger, folder) ? { ...answer, movida: true } : answer;
    });
  }

  function purgeWorkspaceWeb(purger: Purger, folder: string, options: PurgeOptions): Promise<PurgeAnswer> {
    if (options.liberar === true) return runStage(purger, 'release', folder, () => journals.release(folder));
    if (options.vaciar !== true) return runStage(purger, 'move', folder, () => moveStage(purger, folder, options));
    return runStage(purger, 'empty', folder, async () => {
      await deleteOwned(purger, folder);
      journals.drop(folder);
    });
  }

  function purgeForPage(purger: Purger, folder: string): Promise<PurgeAnswer> {
    return singleFlight('move', folder, async () => {
      withoutChats.delete(folder);
      try {
        await purgeCompletely(purger, folder);
        return { ok: true, movida: true };
      } catch (failure) {
        // Whatever failed: without a flag, the page tells the user that nothing was deleted.
        if (attempt(() => wsMovidaReal(purger, folder))) return { ...failed(failure), movida: true };
        const isBegun = attempt(() => journals.records().get(folder)?.enSitio);
        return isBegun ? { ...failed(failure), aMedias: true } : failed(failure);
      }
    });
  }

  function purgeWorkspaceFolder(folder: unknown, options?: PurgeOptions | null): PurgeAnswer | Promise<PurgeAnswer> {
    const purger = currentPurger();
    if (typeof folder !== 'string' || !folder || !purger) return { ok: false, error: 'no folder' };
    const error = entryRefusal(services.fs, purger.root, folder);
    if (error) return { ok: false, error };
    return options ? purgeWorkspaceWeb(purger, folder, options) : purgeForPage(purger, folder);
  }

  async function resume(purger: Purger, folder: string): Promise<void> {
    const answer = await runStage(purger, 'resume', folder, () => resumePurge(purger, folder));
    if (!answer.ok) context.logError(`workspace purge of ${folder} is not finished: ${answer.error}`);
    if (statusOf(services.fs, folder)) withoutChats.add(folder);
    dropIfDone(folder);
  }

  /** Whether the folder has left its place, and no new one stands there, with a workspace and chats of its own. */
  const isGone = (purger: Purger, folder: string) => wsMovidaReal(purger, folder) && !statusOf(services.fs, folder);

  function dropIfDone(folder: string): void {
    const record = journals.records().get(folder);
    if (record && hasNoFilesLeft(record) && withoutChats.delete(folder)) journals.drop(folder);
  }

  async function settle(folder: string): Promise<void> {
    if (!(await deleted.chatsSaved())) return;
    withoutChats.add(folder);
    dropIfDone(folder);
  }

  function register(): void {
    context.registry.handle('ws:purge', purgeWorkspaceFolder);
    // The page's last step, and that of its deletions that were cut short.
    context.registry.wrap('conv:delete-folder', (deleteChats) => {
      async function deleteAndSettle(folder: string) {
        const answer = await deleteChats(folder);
        if (answer.ok) void attemptAsync(() => settle(folder));
        return answer;
      }
      offerChatDeletion(deleteAndSettle);
      return deleteAndSettle;
    });
  }

  function takeRecordsAlong(purger: Purger, folder: string): void {
    const names = isGone(purger, folder) && deleted.unlist(folder);
    if (!names) return;
    dataRoot.deletedAtStart.push(...names);
    void attemptAsync(async () => (await chatDeletion)(folder));
  }

  return {
    register,
    async finishInterrupted() {
      const purger = currentPurger();
      if (!purger) return;
      const interrupted = (attempt(journals.recordsHere) ?? []).filter(([, record]) => record.completar);
      for (const [folder] of interrupted) attempt(() => takeRecordsAlong(purger, folder));
      await Promise.all(interrupted.map(([folder]) => attemptAsync(() => resume(purger, folder))));
    },
    async wsPapeleraBarre() {
      const purger = currentPurger();
      if (purger) await attemptAsync(() => sweepTrash(purger));
    },
    wsPurgadaContiene: (cwd) => journals.closed().some((folder) => wsDentroR(services.fs, cwd, folder)),
  };
}
