// A damaged file gets a name of its own before it is replaced: somebody may yet read more of it than we could.
import { basename, dirname, join } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import { flushAsync } from '../../base/main/flush.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';

/**
 * Where a damaged file came from. "corrupt": the user's own, from before this run. "unread": what another program left
 * in its place since.
 */
export type Damage = 'corrupt' | 'unread';

/**
 * "merged": a copy that stood beside the file, and of which the list holds all. "older": one with chats that were deleted
 * since. It may be the user's own backup, so it stays.
 */
export type SecondName = Damage | 'merged' | 'older';

const COPIES_KEPT = 3;

async function copyWhole(fs: FileSystem, path: string, copy: string): Promise<void> {
  const { COPYFILE_EXCL, COPYFILE_FICLONE } = fs.constants;
  try {
    await fs.promises.copyFile(path, copy, COPYFILE_EXCL | COPYFILE_FICLONE);
    await flushAsync(fs, copy);
  } catch (failure) {
    await attemptAsync(() => fs.promises.unlink(copy));
    throw failure;
  }
}

/** A name beside the file that nothing has yet. */
export function secondName(fs: FileSystem, path: string, kind: SecondName, at: number): string {
  let time = at;
  while (fs.lstatSync(`${path}.${kind}-${time}`, { throwIfNoEntry: false })) time++;
  return `${path}.${kind}-${time}`;
}

/**
 * Deletes the oldest of these copies: a program that leaves them again and again would otherwise fill the disk.
 */
export async function removeOld({ promises }: FileSystem, path: string, kind: SecondName): Promise<void> {
  const start = `${basename(path)}.${kind}-`;
  const copies = (await promises.readdir(dirname(path))).filter((name) => name.startsWith(start)).sort();
  for (const name of copies.slice(0, -COPIES_KEPT)) await promises.unlink(join(dirname(path), name));
}

/** Gives a damaged file a second name. Rejects when it can be kept in no way. */
export async function keepDamaged({ fs, clock }: Services, path: string, kind: Damage): Promise<void> {
  const copy = secondName(fs, path, kind, clock.now());
  // A second name costs no space, but not every disk can give one.
  await fs.promises.link(path, copy).catch(() => copyWhole(fs, path, copy));
  if (kind === 'unread') await attemptAsync(() => removeOld(fs, path, kind));
}
