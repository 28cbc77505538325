import { resolve } from 'node:path';
import { attempt } from '../answer.ts';
import type { Services } from './services.ts';

export interface OpenFolder {
  fd: number;
  /** The folder's path. On Linux it leads to the very one that was opened, whatever has happened to its name since. */
  path: string;
  close(): void;
}

/** The path to the very folder that is open, wherever it lies by now. Linux alone has it. */
export const pathOf = (fd: number) => `/proc/self/fd/${fd}`;

// Linux alone has these, and Node has no names for them.
/** Opens a folder to go through it, not to read it. */
const O_PATH = 0o10_000_000;
/** Makes a file without a name in the folder, with O_DIRECTORY. It goes with its descriptor unless it gets a name. */
export const TMPFILE = 0o20_000_000;

/**
 * Opens a folder in which others work too, and who might swap it for a link to somewhere else. On Linux no step of the
 * way may be a link; other systems can only refuse the last. Like any path, the way needs no right to read the parents.
 */
export function openFolderWithoutLinks(
  { fs, platform }: Pick<Services, 'fs' | 'platform'>,
  folder: string,
): OpenFolder {
  const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW } = fs.constants;
  const open = (path: string, access = O_RDONLY) => fs.openSync(path, access | O_DIRECTORY | O_NOFOLLOW);
  const close = (fd: number) => void attempt(() => fs.closeSync(fd));
  if (platform !== 'linux') {
    const fd = open(folder);
    return { fd, path: folder, close: () => close(fd) };
  }
  let fd = open('/', O_PATH);
  function enter(name: string, access?: number): void {
    const parent = fd;
    try {
      fd = open(`${pathOf(parent)}/${name}`, access);
    } finally {
      close(parent);
    }
  }
  for (const name of resolve(folder).split('/').filter(Boolean)) enter(name, O_PATH);
  enter('.');
  return { fd, path: pathOf(fd), close: () => close(fd) };
}
