import type { MainContext } from '../../bridge/main/context.ts';
import type { PurgeFilter, StoredChats } from '../../conversations/main/ports.ts';
import { createBoardFolder } from './folder.ts';
import { serveBoard } from './handlers.ts';
import { watchOtherWriters } from './other-writers.ts';
import { createPurgeFilter } from './purge/filter.ts';
import { createPasses } from './purge/pass.ts';
import { createScheduler } from './purge/scheduler.ts';
import { createResync } from './resync.ts';
import type { createAnswerer } from './thread/questions.ts';

export interface BoardService {
  /** What the conversation store's writer asks before each write. */
  purgeFilter: PurgeFilter;
  /** Rewrites the paths in the board and the layout on disk. Copied documents get an identity of their own. */
  rebasa(from: string, to: string, copied?: boolean): Promise<{ ok: boolean }>;
  /** Takes the workspaces on a deleted folder out of the layout on disk. Answers their names; nothing when that failed. */
  unlist(folder: string): string[] | undefined;
  /** Serves the `kb:` and `ui:` channels and starts the timer of the trash. */
  register(chats: StoredChats): void;
  /** Waits until every save so far is on the disk or has failed. A quit waits for it. */
  settled(): Promise<void>;
  /** False while a published save still lacks its folder flush. A restart for an update waits for it. */
  _kbDirAlDia(): Promise<boolean>;
}

/** Makes the board's service. It touches nothing until it is used, so it may be made before the data root is known. */
export function createBoardService(context: MainContext, answererFor?: typeof createAnswerer): BoardService {
  const folder = createBoardFolder(context, answererFor);
  const { kbResincroniza, _kbDirAlDia } = createResync(context, folder);
  return {
    purgeFilter: createPurgeFilter(context, folder),
    rebasa: async (from, to, copied) => (await folder.ask('rebasa', from, to, copied)) ?? { ok: false },
    unlist: folder.unlist,
    settled: folder.settled,
    register(chats) {
      const passes = createPasses(context, folder, chats);
      const kbProgramaPurga = createScheduler(context, folder, passes);
      folder.onNewRegister = kbProgramaPurga;
      serveBoard(context, { folder, passes, kbProgramaPurga, kbResincroniza });
      kbProgramaPurga();
      void context.pageLoaded.then(() => watchOtherWriters(context, folder));
    },
    _kbDirAlDia,
  };
}
