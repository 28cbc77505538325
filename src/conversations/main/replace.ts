// The two ways in which the file is replaced. Either leaves the whole old file or the whole new one, whenever it is cut.
import { randomBytes } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import { flushFolderAsync } from '../../base/main/flush.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { openFolderWithoutLinks } from '../../base/main/open-folder.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { PRIVATE } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { durableFileIdentity, EXACT, stampOf } from './identity.ts';
import { writePieces } from './pieces.ts';

const RANDOM_DRAFT = /^(.+)\.[\w-]{43}\.tmp$/;

export interface Replacement {
  pieces: Buffer[];
  /** Takes the last look at the old file. What it throws leaves that file in place. */
  beforeRename(): Promise<void>;
  /** Called once the new file has its name, even if the write should fail from here on. */
  renamed(stamp: string): void;
}

/** Replaces a file. In web mode it answers the new file's identity. */
export type ReplaceFile = (services: Services, file: string, work: Replacement) => Promise<string | undefined>;

async function replace(services: Services, file: string, draft: string, work: Replacement): Promise<BigIntStats> {
  const { promises } = services.fs;
  const handle = await promises.open(draft, 'wx', PRIVATE);
  try {
    await writePieces(handle, work.pieces);
    await handle.sync();
    const stamp = stampOf(await handle.stat(EXACT));
    await work.beforeRename();
    await promises.rename(draft, file);
    work.renamed(stamp);
    const status = await handle.stat(EXACT);
    await flushFolderAsync(services, dirname(file));
    return status;
  } catch (failure) {
    await attemptAsync(() => promises.unlink(draft));
    throw failure;
  } finally {
    await attemptAsync(() => handle.close());
  }
}

/**
 * Makes the way in which the desktop replaces a file. Each profile has a draft of its own, which its next write clears
 * after a crash. Two writers that met in one would give half a file its name.
 */
export function desktopWriter({ services, profile }: MainContext): ReplaceFile {
  // The path alone may be the same on two computers.
  const place = services.fs.statSync(profile, { throwIfNoEntry: false })?.ino;
  const writer = sha256Hex(`${profile}:${place}`).slice(0, 8);
  return async ({ fs }, file, work) => {
    const draft = `${file}.${writer}.tmp`;
    await attemptAsync(() => fs.promises.unlink(draft));
    await replace(services, file, draft, work);
    return undefined;
  };
}

/** Deletes drafts that a crash has left: no later write uses such a name again, and each is as large as the store. */
async function removeLeftDrafts({ promises }: FileSystem, folder: string, name: string): Promise<void> {
  for (const left of await promises.readdir(folder)) {
    if (RANDOM_DRAFT.exec(left)?.[1] === name) await promises.unlink(join(folder, left));
  }
}

/** Replaces a file in web mode, where no agent may steer the write with a link. Answers the new file's identity. */
export async function writeDurableFile(services: Services, file: string, work: Replacement): Promise<string> {
  const folder = openFolderWithoutLinks(services, dirname(file));
  try {
    await attemptAsync(() => removeLeftDrafts(services.fs, folder.path, basename(file)));
    const target = join(folder.path, basename(file));
    const status = await replace(services, target, `${target}.${randomBytes(32).toString('base64url')}.tmp`, work);
    return durableFileIdentity(services.fs.fstatSync(folder.fd, EXACT), status);
  } finally {
    folder.close();
  }
}
