// The attachments folder. An agent gets a copy from here, never the user's own file.
import { join } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import { randomBase36 } from '../../base/ids.ts';
import { flushFolderAsync } from '../../base/main/flush.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';
import { isBelow } from '../../base/paths.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, rootIsThere } from '../../workspaces/main/index.ts';
import { localPathOf } from '../markdown/index.ts';

const NAME_MAX = 80;
/** The folder's mode behind a web server, which reaches the copies that it knows by name and cannot list the rest. */
export const PASSABLE = 0o711;
/** How the name of an unfinished copy begins. No other does: those begin with the time. */
const DRAFT = '.partial-';

export interface Copies {
  /** `write` makes and flushes the file that it is given. Answers the copy's path; on a failure nothing is left. */
  add(name: string, write: (draft: string) => Promise<void>): Promise<string>;
  /** The real path of a regular file inside the folder; empty for anything else. */
  ownedPath(path: string): Promise<string>;
}

/** The name in letters that every file system takes. Its end is kept, for the extension. */
export const safeName = (name: string) => name.replace(/[^\w.-]+/g, '_').slice(-NAME_MAX) || 'file';

export function openCopies({ services, profile, modes }: MainContext): Copies {
  const { promises } = services.fs;
  const mode = modes.ZUV_ENGINE_RELAY ? PASSABLE : PRIVATE_FOLDER;
  const folder = () => dataRoot.attachmentsDir ?? join(profile, 'attachments');
  const discard = (draft: string) => attemptAsync(() => promises.rm(draft, { force: true }));

  const swept = attemptAsync(async () => {
    const place = folder();
    // Older versions let everybody read the copies.
    if ((await promises.lstat(place)).isDirectory()) await attemptAsync(() => promises.chmod(place, mode));
    // What the last run was copying when it ended.
    for (const name of await promises.readdir(place)) if (name.startsWith(DRAFT)) await discard(join(place, name));
  });

  return {
    async add(name, write) {
      await swept;
      if (!rootIsThere({ services })) throw new Error('The data root is away');
      const place = folder();
      const copyName = `${services.clock.now()}-${randomBase36(6)}-${safeName(name)}`;
      const draft = join(place, DRAFT + copyName);
      const path = join(place, copyName);
      await promises.mkdir(place, { recursive: true, mode });
      try {
        await write(draft);
        await promises.rename(draft, path);
      } catch (failure) {
        await discard(draft);
        throw failure;
      }
      await attemptAsync(() => flushFolderAsync(services, place));
      return path;
    },

    async ownedPath(path) {
      const owned = await attemptAsync(async () => {
        const real = await promises.realpath(localPathOf(path));
        return isBelow(real, await promises.realpath(folder())) && (await promises.lstat(real)).isFile() && real;
      });
      return owned || '';
    },
  };
}
