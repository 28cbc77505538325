// The folders of the data root, as a browser goes through them and makes new ones. Agents work there meanwhile, so each
// is looked at again whenever it is used.
import type { Dirent } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import { openFolderWithoutLinks } from '../../../base/main/open-folder.ts';
import { pacing } from '../../../base/main/pace.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { isAtOrBelow, isBelow } from '../../../base/paths.ts';
import { rootIsThere } from '../../../workspaces/main/index.ts';
import type { FolderEntry, FolderListing } from '../../records.ts';
import { refuse } from '../gateway/failure.ts';
import { createHandles } from '../handles.ts';

const PRIVATE_NAMES = ['.git', '.zuv', '.task-runs'];

const NAME_LENGTH_MAX = 150;
/** The longest name that fits on a disk, where a letter may take four bytes. */
const NAME_BYTES_MAX = 255;

/** How many folders, and how many files, are listed. */
const LISTED_MAX = 2000;

const conflict = (message: string): never => refuse(409, message);

export interface FolderParts {
  services: Services;
  /** The data root's real path. */
  root: string;
  /** Makes an address for a file. Throws when it may not be served. */
  resourceFor(file: string): string;
}

export function createFolders({ services, root, resourceFor }: FolderParts) {
  const { fs, clock } = services;
  const handles = createHandles();

  const entryOf = (path: string): FolderEntry => ({ id: handles.issue(path), name: basename(path), path });

  /** The real path of a folder that the user may see. */
  function checked(given: string): string {
    if (!rootIsThere({ services })) conflict('La carpeta de datos no está disponible.');
    const path = attempt(() => fs.realpathSync(given)) ?? conflict('Esa carpeta ya no existe');
    if (!isAtOrBelow(path, root)) conflict('Carpeta fuera de la instalación');
    if (!attempt(() => fs.statSync(path))?.isDirectory()) conflict('No es una carpeta');
    const names = relative(root, path).split(sep);
    return names.some((name) => PRIVATE_NAMES.includes(name)) ? conflict('Carpeta privada') : path;
  }

  const pathOf = (handle: unknown) => handles.pathOf(handle) ?? conflict('Carpeta inválida');

  async function entriesIn(path: string): Promise<Dirent[]> {
    const unreadable = 'No se puede abrir esa carpeta';
    const folder = attempt(() => openFolderWithoutLinks(services, path)) ?? conflict(unreadable);
    try {
      const read = () => fs.promises.readdir(folder.path, { withFileTypes: true });
      return (await attemptAsync(read)) ?? conflict(unreadable);
    } finally {
      folder.close();
    }
  }

  /** The files that may be served. */
  async function filesAt(paths: string[]): Promise<FolderListing['files']> {
    const pause = pacing(clock);
    const files: FolderListing['files'] = [];
    for (const path of paths) {
      const url = attempt(() => resourceFor(path));
      if (url) files.push({ name: basename(path), url });
      await pause();
    }
    return files;
  }

  return {
    entryFor: (path: string) => entryOf(checked(path)),

    /** The folder of a handle, if it is still there to be used. */
    chosen: (handle: unknown) => checked(pathOf(handle)),

    /** The folder at a wished place, or the nearest one above it. */
    startingAt(wished = root): FolderEntry {
      let path = wished;
      while (isBelow(path, root) && !attempt(() => checked(path))) path = dirname(path);
      return entryOf(attempt(() => checked(path)) ?? checked(root));
    },

    /** What lies in a folder; without a handle, in the data root. */
    async list(handle?: unknown): Promise<FolderListing> {
      const path = checked(handle === undefined ? root : pathOf(handle));
      const found = (await entriesIn(path)).filter(({ name }) => !name.startsWith('.'));
      const { compare } = new Intl.Collator('es', { numeric: true });
      const pathsOf = (entries: Dirent[]) =>
        entries
          .map(({ name }) => name)
          .sort(compare)
          .map((name) => join(path, name));
      const folders = pathsOf(found.filter((entry) => entry.isDirectory()));
      const files = pathsOf(found.filter((entry) => entry.isFile()));
      return {
        current: entryOf(path),
        parent: path === root ? null : entryOf(dirname(path)),
        children: folders.slice(0, LISTED_MAX).map(entryOf),
        files: await filesAt(files.slice(0, LISTED_MAX)),
        ...(Math.max(folders.length, files.length) > LISTED_MAX && { hasMore: true }),
      };
    },

    /** Answers what makes the new folder, once nothing stands in its way. That may still fail. */
    toMake(handle: unknown, given: unknown): () => true {
      const name = textOf(given).trim();
      const isName = name !== '' && !/^\.|[/\\\0]/.test(name);
      const parent = handles.pathOf(handle);
      if (!parent || !isName || name.length > NAME_LENGTH_MAX || Buffer.byteLength(name) > NAME_BYTES_MAX) {
        return conflict('Nombre inválido');
      }
      const path = checked(parent);
      if (attempt(() => fs.lstatSync(join(path, name)))) conflict('La carpeta ya existe');
      const mayWrite = attempt(() => fs.accessSync(path, fs.constants.W_OK) ?? true);
      if (!mayWrite) conflict('No se puede escribir en esa carpeta');
      return () => {
        const folder = openFolderWithoutLinks(services, path);
        try {
          fs.mkdirSync(join(folder.path, name), PRIVATE_FOLDER);
        } finally {
          folder.close();
        }
        return true;
      };
    },
  };
}

export type Folders = ReturnType<typeof createFolders>;
