// Claude Code keeps each project's memory and transcripts in the user's home. Links bring them into the data root, so
// that they are copied, exported and deleted with the work they belong to.
import { attemptAsync } from '../../../base/answer.ts';
import { createQueue, type InTurn } from '../../../base/queue.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { LinkPorts } from '../ports.ts';
import { rootIsThere } from '../presence.ts';
import { dataRoot } from '../root.ts';
import { cleanupOldProjectTree } from './cleanup.ts';
import { linkProject } from './project.ts';

export { cleanupBrokenProjectLinks } from './cleanup.ts';
export { encodeProj } from './names.ts';
export { renewMemory } from './project.ts';
export { ensureSymlink } from './symlink.ts';

/**
 * The queue of each context's linkings. Two at once would copy into the same draft, or take away each other's source.
 */
const queues = new WeakMap<MainContext, InTurn>();

async function linkInTurn(context: MainContext, work: (root: string) => Promise<void>): Promise<void> {
  const root = dataRoot.zuvRootPath;
  const inTurn = queues.get(context) ?? createQueue();
  queues.set(context, inTurn);
  // Asked in its turn: copies of gigabytes may run before it.
  if (root) await attemptAsync(() => inTurn(async () => rootIsThere(context) && work(root)));
}

/** Links the project folder of one working folder: a workspace's, or the root for the manager. Never rejects. */
export function linkProjectDir(context: MainContext, cwd: string, manager = false): Promise<void> {
  return linkInTurn(context, async (root) => {
    if (cwd) await linkProject(context, root, cwd, manager);
  });
}

/** Settles after all linkings that were asked for so far. */
export const projectsLinked = (context: MainContext) => linkInTurn(context, async () => {});

export function registerProjectLinks(context: MainContext, ports: LinkPorts): void {
  const { services } = context;

  async function linkAll(root: string, folders: unknown[]): Promise<void> {
    await attemptAsync(() => linkProject(context, root, root, true));
    await attemptAsync(() => ports.ensurePromptFile(root));
    for (const folder of folders) {
      if (typeof folder !== 'string' || !folder || !context.known.mayWorkIn(folder)) continue;
      await attemptAsync(() => linkProject(context, root, folder, false));
      // Made anew, a folder that was renamed or purged would pass for the workspace's own, found empty.
      if (!services.fs.existsSync(folder)) continue;
      await attemptAsync(() => ports.ensureWorkspaceSkills(folder));
      await attemptAsync(() => ports.ensurePromptFile(folder));
    }
    await cleanupOldProjectTree(services, root);
  }

  context.registry.handle('link:projects', async (folders) => {
    await ports.linksAllowed();
    await linkInTurn(context, (root) => linkAll(root, Array.isArray(folders) ? folders : []));
    return { ok: true as const };
  });
}
