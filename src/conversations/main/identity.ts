import type { BigIntStats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { openFolderWithoutLinks } from '../../base/main/open-folder.ts';
import type { Services } from '../../base/main/services.ts';

const FOLDER_CHANGED = 'Conversation directory changed';
const FILE_CHANGED = 'Conversation file changed';

export const EXACT = { bigint: true } as const;

const isSame = (a: BigIntStats, b: BigIntStats) => a.dev === b.dev && a.ino === b.ino;

/**
 * What tells one state of a file from another. It outlasts a rename, and changes with the content. A touch changes it
 * too, so a new stamp is only a suspicion.
 */
export function stampOf({ dev, ino, size, mtimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs].join(':');
}

/** The identity of a file and its folder, without the folder's times, which every other file in it moves. */
export function durableFileIdentity(folder: BigIntStats, file: BigIntStats): string {
  const accessOf = ({ mode, uid, gid }: BigIntStats) => [mode, uid, gid];
  return [folder.dev, folder.ino, ...accessOf(folder), stampOf(file), file.ctimeNs, ...accessOf(file)].join(':');
}

/** The identity of a regular file that is reached without a link. Throws otherwise. */
export function currentIdentity(services: Services, file: string): string {
  const { fs } = services;
  const named = fs.lstatSync(dirname(file), EXACT);
  if (!named.isDirectory()) throw new Error(FOLDER_CHANGED);
  const folder = openFolderWithoutLinks(services, dirname(file));
  try {
    const folderStatus = fs.fstatSync(folder.fd, EXACT);
    if (!isSame(named, folderStatus)) throw new Error(FOLDER_CHANGED);
    const plain = fs.lstatSync(file, EXACT);
    if (!plain.isFile()) throw new Error(FILE_CHANGED);
    const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
    const fd = fs.openSync(join(folder.path, basename(file)), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    try {
      const status = fs.fstatSync(fd, EXACT);
      if (!isSame(plain, status)) throw new Error(FILE_CHANGED);
      return durableFileIdentity(folderStatus, status);
    } finally {
      attempt(() => fs.closeSync(fd));
    }
  } finally {
    folder.close();
  }
}
