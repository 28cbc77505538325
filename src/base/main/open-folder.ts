import { resolve } from 'node:path';
import { attempt } from '../answer.ts';
import type { Services } from './services.ts';

export interface OpenFolder {
  fd: number;
  /** On Linux it leads to the very folder that was opened, whatever has happened to its name since. */
  path: string;
  close(): void;
}

const pathOf = (fd: number) => `/proc/self/fd/${fd}`;

/**
 * Opens a folder in which others work too, and who might swap it for a link to somewhere else. On Linux no step of the
 * way may be a link; other systems can only refuse the last.
 */
export function openFolderWithoutLinks(
  { fs, platform }: Pick<Services, 'fs' | 'platform'>,
  folder: string,
): OpenFolder {
  const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW } = fs.constants;
  const open = (path: string) => fs.openSync(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  const close = (fd: number) => void attempt(() => fs.closeSync(fd));
  if (platform !== 'linux') {
    const fd = open(folder);
    return { fd, path: folder, close: () => close(fd) };
  }
  let fd = open('/');
  for (const name of resolve(folder).split('/').filter(Boolean)) {
    const parent = fd;
    try {
      fd = open(`${pathOf(parent)}/${name}`);
    } finally {
      close(parent);
    }
  }
  return { fd, path: pathOf(fd), close: () => close(fd) };
}
