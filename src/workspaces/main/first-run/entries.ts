// What lies at a path. A status that cannot be read is never taken for absence: it throws, and the user sees why.
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { statusOf, unlessAbsent } from '../../../base/main/status.ts';
import { DATA_FILES } from '../marks.ts';
import { zuvPaths } from '../root.ts';
import { exportedStateFile, ID_CAP, localMarkerFile, rootIdFile } from '../root-id.ts';

const ID_OK = /^[A-Za-z0-9_-]{1,100}$/;
const DATA_FOLDERS = ['skills', 'attachments', 'prompts', 'paginas'];

export const isRealFolder = (fs: FileSystem, path: string) => statusOf(fs, path)?.isDirectory() === true;

/** What tells a folder from any other: its device and inode, links followed. */
export function identityOf(fs: FileSystem, path: string): string | undefined {
  const status = unlessAbsent(() => fs.statSync(path, { bigint: true }));
  return status && `${status.dev}:${status.ino}`;
}

export function withAncestors(path: string): string[] {
  const absolute = resolve(path);
  return absolute === dirname(absolute) ? [absolute] : [absolute, ...withAncestors(dirname(absolute))];
}

/** Whether `child` lies at or inside `parent`, also when that is reached through another path, such as a firmlink. */
export function dentroId(fs: FileSystem, child: string, parent: string): boolean {
  const wanted = identityOf(fs, parent);
  return wanted !== undefined && withAncestors(child).some((path) => identityOf(fs, path) === wanted);
}

function isMarker(fs: FileSystem, file: string): boolean {
  const status = statusOf(fs, file);
  return status?.isFile() === true && status.size <= ID_CAP;
}

/** Reads a root's id. Empty unless the file is a small regular one that holds an acceptable id. */
export function leeId(fs: FileSystem, file: string): string {
  const text = attempt(() => {
    if (!isMarker(fs, file)) return '';
    const fd = fs.openSync(file, fs.constants.O_RDONLY | fs.constants.O_NOFOLLOW | fs.constants.O_NONBLOCK);
    try {
      const bytes = Buffer.alloc(ID_CAP);
      return bytes.toString('utf8', 0, fs.readSync(fd, bytes, 0, ID_CAP, 0)).trim();
    } finally {
      fs.closeSync(fd);
    }
  });
  return text && ID_OK.test(text) ? text : '';
}

export const idDe = (fs: FileSystem, folder: string) => leeId(fs, rootIdFile(folder));

export function vacia(fs: FileSystem, folder: string): boolean {
  return attempt(() => fs.readdirSync(folder).every((name) => name === '.DS_Store')) === true;
}

function hasSoundData(fs: FileSystem, folder: string): boolean {
  const { data } = zuvPaths(folder);
  if (!isRealFolder(fs, data)) return false;
  const markers = [rootIdFile(folder), localMarkerFile(folder)].filter((file) => statusOf(fs, file));
  // An export copy has no id, and one made on another system has no marker either.
  const marked = markers.length > 0 || statusOf(fs, exportedStateFile(folder))?.isFile() === true;
  return (
    marked &&
    markers.every((file) => isMarker(fs, file)) &&
    (!markers.includes(rootIdFile(folder)) || idDe(fs, folder) !== '') &&
    DATA_FOLDERS.every((name) => statusOf(fs, join(data, name))?.isDirectory() ?? true) &&
    DATA_FILES.every((name) => statusOf(fs, join(data, name))?.isFile() ?? true)
  );
}

/** Whether the folder is a data root that can be adopted as it is. */
export function esRaiz(fs: FileSystem, folder: string): boolean {
  return attempt(() => hasSoundData(fs, folder)) === true;
}

export const isRealRoot = (fs: FileSystem, folder: string) => isRealFolder(fs, folder) && esRaiz(fs, folder);
