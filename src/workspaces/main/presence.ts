// The data root may go away while the application runs, as with a drive that is pulled. Its mount point is then an
// empty folder, in which nothing may be written or created; work waits until the root is back.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { isAtOrBelow } from '../../base/paths.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { waits } from '../waits.ts';
import { holdsWork } from './marks.ts';
import { dataRoot } from './root.ts';
import { idOf, rootIdFile } from './root-id.ts';

/**
 * Whether the data root is there, to be asked before every write. A root that could not be given an id cannot be told
 * from its mount point.
 */
export function rootIsThere({ services: { fs } }: Pick<MainContext, 'services'>): boolean {
  const { zuvRootPath, rootId, isSilent } = dataRoot;
  if (isSilent) return false;
  if (!zuvRootPath || !rootId) return true;
  const id = idOf(fs, zuvRootPath);
  // Somebody may have deleted the id alone.
  return id ? id === rootId : holdsWork(fs, zuvRootPath);
}

/** Whether the folder may be looked at. Asked before the first look, which hangs on a drive that does not answer. */
export function isWithinReach(context: Pick<MainContext, 'services'>, folder: string): boolean {
  const { zuvRootPath } = dataRoot;
  return !zuvRootPath || !isAtOrBelow(folder, zuvRootPath) || rootIsThere(context);
}

/** Whether the folder is there. The empty mount point that a lost drive leaves does not count. */
export const folderIsThere = (context: Pick<MainContext, 'services'>, folder: string): boolean =>
  isWithinReach(context, folder) && attempt(() => context.services.fs.statSync(folder).isDirectory()) === true;

/** Tells the page when the root goes and when it is back. While it is away it is told again, for a page that reloads. */
export function watchRoot(context: MainContext): void {
  const { clock, fs } = context.services;
  let askedAt: number | undefined;
  let wasThere = true;

  function tell(): void {
    const there = rootIsThere(context);
    if (!there || !wasThere) context.sendToPage('zuv:root-state', { there });
    wasThere = there;
  }

  /** Looks for the root without blocking: a network drive that does not answer would hold up the whole application. */
  async function look(): Promise<void> {
    askedAt = clock.monotonic();
    await attemptAsync(() => fs.promises.stat(rootIdFile(dataRoot.zuvRootPath ?? '')));
    askedAt = undefined;
    dataRoot.isSilent = false;
    tell();
  }

  clock.every(waits.rootLook, () => {
    if (askedAt === undefined) return void look();
    if (clock.monotonic() - askedAt < waits.rootSilence) return;
    dataRoot.isSilent = true;
    tell();
  });
}
