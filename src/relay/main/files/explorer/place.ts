// Agents work in the same folders under the same user, and may leave anything there or swap a folder at any moment. So
// every step starts from an open folder and follows no link, and what was done is judged by inodes, never by paths.
import type { BigIntStats } from 'node:fs';
import { attempt, codeOf } from '../../../../base/answer.ts';
import { flushFolder } from '../../../../base/main/flush.ts';
import { openFolderWithoutLinks, pathOf } from '../../../../base/main/open-folder.ts';
import type { FileSystem, Services } from '../../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../../base/main/write.ts';
import { refuse } from './failures.ts';

export interface Outside extends Pick<Services, 'fs' | 'spawnSync'> {
  now(): number;
}

/**
 * The path of a name in that very open folder. Only Linux has such a path: elsewhere nothing below the root is found.
 */
export const at = (folder: number, name: string) => `${pathOf(folder)}/${name}`;

/** The folders of `.zuv` that belong to the explorer: its trash, and where files wait for their names. */
type OwnFolder = 'papelera-web' | 'tmp-web';

/** What one operation has open. */
export interface Place extends Outside {
  /** The root's identity, which tells it from any other folder in its place. */
  raiz: string;
  /** Opens without following a link, and without waiting for the other end of a named pipe. */
  abre(folder: number, name: string, access: number, mode?: number): number;
  /** The folder at the end of these names. */
  carpeta(names: string[]): number;
  propia(name: OwnFolder): number;
  /** The status of the entry itself, also when it is a link; undefined when there is none. */
  mira(folder: number, name: string): BigIntStats | undefined;
  estado(fd: number): BigIntStats;
  /** Whether the names in these folders have reached the disk. */
  vuelca(...folders: number[]): boolean;
}

/** The version of a file, which changes with every write: nobody can set back the time of the last change. */
export const version = ({ mtimeNs, ctimeNs, size, ino }: BigIntStats) => [mtimeNs, ctimeNs, size, ino].join(':');

export const isSame = (one: BigIntStats | undefined, other: BigIntStats | undefined) =>
  one !== undefined && one.dev === other?.dev && one.ino === other.ino;

function openRoot(fs: FileSystem, root: unknown): number {
  const isPath = typeof root === 'string' && root.startsWith('/') && !root.includes('\0');
  if (!isPath || root.split('/').some((name) => name === '.' || name === '..')) return refuse('sin carpeta raíz');
  return openFolderWithoutLinks({ fs, platform: 'linux' }, root).fd;
}

/**
 * Opens a root for one operation, and closes all that this has opened. `expected` is what the root was before, if that
 * is known.
 */
export function withPlace<T>(outside: Outside, root: unknown, expected: unknown, use: (place: Place) => T): T {
  const { fs } = outside;
  const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
  const ODIR = O_RDONLY | O_DIRECTORY;
  const opened: number[] = [];

  function keep(fd: number): number {
    opened.push(fd);
    return fd;
  }
  const abre = (folder: number, name: string, access: number, mode?: number) =>
    keep(fs.openSync(at(folder, name), access | O_NOFOLLOW | O_NONBLOCK, mode));
  const estado = (fd: number) => fs.fstatSync(fd, { bigint: true });

  try {
    const top = keep(openRoot(fs, root));
    const { dev, ino } = estado(top);
    const raiz = `${dev}:${ino}`;
    if (expected && expected !== raiz) refuse('la carpeta raíz cambió desde que arrancó el motor: no se toca nada');
    // A drive that is away leaves an empty folder in its place, which must not be taken for the root.
    const zuv = abre(top, '.zuv', ODIR);

    function propia(name: OwnFolder): number {
      try {
        fs.mkdirSync(at(zuv, name), PRIVATE_FOLDER);
        flushFolder({ fs, platform: 'linux' }, pathOf(zuv));
      } catch (failure) {
        if (codeOf(failure) !== 'EEXIST') throw failure;
      }
      return abre(zuv, name, ODIR);
    }

    return use({
      ...outside,
      raiz,
      abre,
      carpeta: (names) => names.reduce((folder, name) => abre(folder, name, ODIR), top),
      propia,
      mira: (folder, name) => fs.lstatSync(at(folder, name), { bigint: true, throwIfNoEntry: false }),
      estado,
      vuelca: (...folders) =>
        folders.map((folder) => flushFolder({ fs, platform: 'linux' }, pathOf(folder))).every(Boolean),
    });
  } finally {
    for (const fd of opened) attempt(() => fs.closeSync(fd));
  }
}
