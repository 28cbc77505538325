/*
 * Acts that purge a workspace through its channel or link a project's folder. The purge gets ports
 * that report no turns and no records, so its work on the folder is what remains.
 */
import { join } from 'node:path';
import { startedByAgents } from '../../src/agents/main/processes/marked.ts';
import type { FileSystem } from '../../src/base/main/services.ts';
import { linkProjectDir } from '../../src/workspaces/main/links/index.ts';
import type { DeletedRecords, TurnFolders } from '../../src/workspaces/main/ports.ts';
import { createWorkspacePurge } from '../../src/workspaces/main/purge/index.ts';
import type { CrashAct } from '../crash.ts';
import { systemError } from '../faults.ts';

/**
 * With no folders and nothing live, there is no turn for a purge to stop.
 */
export const NO_TURNS: TurnFolders = { folders: () => new Map(), isLive: () => false, abort() {} };

/**
 * No chat is taken off a list, and saving the chats succeeds at once.
 */
const NO_RECORDS: DeletedRecords = { unlist: () => [], chatsSaved: async () => true };

function purging(options?: object): CrashAct {
  return async (context, arm) => {
    // Every run makes the same operations here, because there is no process table.
    context.services.platform = 'darwin';
    // Registration must come before `invoke`, which reaches the purge by its channel name.
    createWorkspacePurge(context, NO_TURNS, startedByAgents, NO_RECORDS).register();
    arm();
    const answer = await context.invoke('ws:purge', join(context.world.root, 'my_app'), options);
    return (answer as { ok: boolean }).ok;
  };
}

/**
 * The two differ only in the options sent: here `undefined`, below an empty object.
 */
export const purgeForPage = purging();

export const moveForServer = purging({});

export const linkTranscripts: CrashAct = async (context, arm) => {
  arm();
  await linkProjectDir(context, join(context.world.root, 'app'));
  return true;
};

export const linkAcrossDevices: CrashAct = (context, arm) => {
  const { fs } = context.services;
  const inRoot = (path: unknown) => String(path).startsWith(context.world.root);
  // Throws `EXDEV` when exactly one end lies under the world's root, as if the root were a device
  // of its own. Other renames go to the original `fs`, which was read before the proxy took its
  // place.
  const renameSync: FileSystem['renameSync'] = (from, to) => {
    if (inRoot(from) !== inRoot(to)) throw systemError('EXDEV');
    fs.renameSync(from, to);
  };
  context.services.fs = new Proxy(fs, { get: (_, key) => (key === 'renameSync' ? renameSync : Reflect.get(fs, key)) });
  return linkTranscripts(context, arm);
};
