// Which files hold the loops: the data root's, and one in each workspace.
import { join } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import { isAbsence } from '../../base/main/status.ts';
import { isAtOrBelow } from '../../base/paths.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, isOwn, rootIsThere, zuvPaths } from '../../workspaces/main/index.ts';

/** A workspace's folder as the page names it; null for the data root. */
export type ScopeName = string | null;

export interface Scope {
  /**
   * The names that lead there: more than one for a workspace that lies in the data root itself, or that two links lead
   * to.
   */
  names: [ScopeName, ...ScopeName[]];
  folder: string;
  file: string;
  /**
   * What the file is known by, the same for every way to it. Nothing while it cannot be reached, or lies behind a
   * stranger's link.
   */
  id?: string;
  /** Nobody has let it in, so nothing of its file can start. */
  isShut?: true;
}

/** The scopes of these names, in their order, without the workspaces whose folder is gone. */
export async function scopesOf(context: MainContext, names: Iterable<ScopeName>): Promise<Scope[]> {
  const { promises } = context.services.fs;
  const root = dataRoot.zuvRootPath ?? '';
  const isRootAway = !root || !rootIsThere(context);
  const scopes: Scope[] = [];

  async function reach(scope: Scope): Promise<void> {
    const { folder, file } = scope;
    // Whoever touches a drive that does not answer hangs.
    if (isRootAway && isAtOrBelow(folder, root)) return;
    const { data } = zuvPaths(await promises.realpath(folder));
    if (isOwn(context, folder, file)) scope.id = (await attemptAsync(() => promises.realpath(data))) ?? data;
    else scope.isShut = true;
  }

  async function add(name: ScopeName): Promise<void> {
    const folder = name ?? root;
    const scope: Scope = { names: [name], folder, file: join(zuvPaths(folder).data, 'loops.json') };
    try {
      await reach(scope);
    } catch (failure) {
      if (name !== null && isAbsence(failure)) return;
    }
    const same = scope.id && scopes.find(({ id }) => id === scope.id);
    if (same) same.names.push(name);
    else scopes.push(scope);
  }

  for (const name of new Set(names)) await add(name);
  return scopes;
}
