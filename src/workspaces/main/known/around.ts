// The folders whose settings reach another one: `claude` takes up more than what lies in its own folder.
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { readHeadUtf8 } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { KiB } from '../../../base/sizes.ts';
import type { KnownFolders, MainContext } from '../../../bridge/main/context.ts';
import { dataRoot } from '../root.ts';

const NOTE_CAP = 8 * KiB;

/**
 * The worktree that holds the repository of this one: its local settings and its commands count here, too. None for a
 * folder that is no such worktree.
 */
function mainWorktree(fs: FileSystem, folder: string): string[] {
  const [, place] = /^gitdir: (.+)/.exec(readHeadUtf8(fs, join(folder, '.git'), NOTE_CAP)) ?? [];
  const admin = place && resolve(folder, place);
  const common = admin && readHeadUtf8(fs, join(admin, 'commondir'), NOTE_CAP).trim();
  return common ? [dirname(resolve(admin, common))] : [];
}

/**
 * A folder by its real path, and all whose settings, servers or commands reach it and that nobody has let in: it may be a
 * part of what was downloaded. The data root is asked about by itself.
 */
export function foldersInPlay(
  { services: { fs }, known }: Pick<MainContext, 'services'> & { known: Pick<KnownFolders, 'isKnown'> },
  folder: string,
): string[] {
  const root = attempt(() => fs.realpathSync(dataRoot.zuvRootPath ?? ''));
  const folders = [folder];
  for (let at = dirname(folder); at !== root && at !== dirname(at) && !known.isKnown(at); at = dirname(at)) {
    folders.push(at);
  }
  const others = folders.flatMap((one) => mainWorktree(fs, one));
  return [...folders, ...others.filter((one) => !folders.includes(one) && !known.isKnown(one))];
}
