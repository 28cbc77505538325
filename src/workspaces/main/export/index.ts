import { type Answer, messageOf } from '../../../base/answer.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { realPathOf } from '../../../base/main/real-path.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { createQueue } from '../../../base/queue.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ExportedCopy, ExportedState, ExportRequest } from '../../channels.ts';
import { followRestoredCopy } from '../moves.ts';
import { rootIsThere } from '../presence.ts';
import { dataRoot, type RootPorts, zuvPaths } from '../root.ts';
import { exportedStateFile } from '../root-id.ts';
import { makeCopy } from './copy.ts';
import { STATE_CAP } from './opened.ts';

/** What an export needs of the conversation store. */
export interface ExportChats {
  /** Waits until the changes so far are written; false when that failed. */
  caughtUp(): Promise<boolean>;
}

async function exportRoot(
  context: MainContext,
  chats: ExportChats,
  { destDir, state }: ExportRequest,
): Promise<Answer<ExportedCopy>> {
  const { fs, clock, version } = context.services;
  const root = dataRoot.zuvRootPath;
  // A copy of an empty mount point would pass for a copy of the work.
  if (!root || !rootIsThere(context)) return { ok: false, error: 'no_root' };
  if (!destDir) return { ok: false, error: 'cancelled' };
  // The data folder may be a link to another place, and a copy into what is being copied would never end.
  const copied = [root, zuvPaths(root).data].map((folder) => realPathOf(fs, folder));
  const destination = realPathOf(fs, destDir);
  if (copied.some((folder) => isAtOrBelow(destination, folder))) return { ok: false, error: 'inside_zuv' };

  if (!(await chats.caughtUp())) return { ok: false, error: 'conv_write_failed' };
  const copy = await makeCopy(context, destDir, { root, at: clock.now(), app: version, state: state ?? {} });
  return { ok: true, ...copy };
}

function readExportedState({ services: { fs } }: MainContext): Partial<Record<keyof ExportedState, unknown>> | null {
  if (!dataRoot.zuvRootPath) return null;
  return readJsonBounded(fs, exportedStateFile(dataRoot.zuvRootPath), STATE_CAP) ?? null;
}

export function registerExport(context: MainContext, chats: ExportChats, ports: Pick<RootPorts, 'rebasa'>): void {
  const { registry } = context;
  const inTurn = createQueue();

  // One after the other, because exports to one folder share the name of their draft.
  registry.handle('zuv:export', (request) =>
    inTurn(() => exportRoot(context, chats, request ?? {})).catch((failure) => ({
      ok: false as const,
      error: messageOf(failure),
    })),
  );
  registry.handleSync('zuv:restore-state-sync', () => readExportedState(context));
  registry.handleSync('zuv:state-restored', async (request) => {
    await followRestoredCopy(context, ports, request?.from);
    return true as const;
  });
}
