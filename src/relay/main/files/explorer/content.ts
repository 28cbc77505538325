// The text that a user saves, on its way into a file that nobody can reach before it is whole.
import type { BigIntStats } from 'node:fs';
import { attempt } from '../../../../base/answer.ts';
import { TMPFILE } from '../../../../base/main/open-folder.ts';
import { readWhole } from '../../../../base/main/read.ts';
import { PRIVATE } from '../../../../base/main/write.ts';
import { MiB } from '../../../../base/sizes.ts';
import { refuse } from './failures.ts';
import { isSame, type Place, version } from './place.ts';

const FILES_ESCRIBIR_MAX = 32 * MiB;
const BASE64_MAX = Math.ceil(FILES_ESCRIBIR_MAX / 3) * 4;

export function bytes(b64: unknown): Buffer {
  const isBase64 =
    typeof b64 === 'string' && b64.length % 4 === 0 && b64.length <= BASE64_MAX && /^[A-Za-z0-9+/]*={0,2}$/.test(b64);
  if (!isBase64) return refuse('contenido no válido');
  const content = Buffer.from(b64, 'base64');
  if (content.length > FILES_ESCRIBIR_MAX || content.toString('base64') !== b64)
    refuse('contenido no válido o demasiado grande (32 MB como mucho)');
  return content;
}

/** The version of an open file that is still this inode and holds exactly this content. */
function verifica({ fs, estado }: Place, fd: number, inode: BigIntStats, content: Buffer): string | undefined {
  const before = estado(fd);
  if (!isSame(before, inode) || Number(before.size) !== content.length) return undefined;
  if (!readWhole(fs, fd, content.length).equals(content)) return undefined;
  return version(estado(fd)) === version(before) ? version(before) : undefined;
}

/** Does the same for the file that a name leads to. */
export function verificaNombre(place: Place, folder: number, name: string, inode: BigIntStats, content: Buffer) {
  return attempt(() => {
    const fd = place.abre(folder, name, place.fs.constants.O_RDONLY);
    const found = verifica(place, fd, inode, content);
    return isSame(place.mira(folder, name), inode) ? found : undefined;
  });
}

export interface UnnamedFile {
  fd: number;
  inode: BigIntStats;
}

/** Writes a file without a name, whole and on the disk. It goes with the engine unless it gets a name. */
export function escribeAnon(place: Place, content: Buffer, mode: number): UnnamedFile {
  const { fs } = place;
  const { O_RDWR, O_DIRECTORY } = fs.constants;
  const fd = place.abre(place.propia('tmp-web'), '.', O_RDWR | O_DIRECTORY | TMPFILE, PRIVATE);
  const inode = place.estado(fd);
  fs.writeFileSync(fd, content);
  // The engine's umask would leave the file to its owner alone.
  fs.fchmodSync(fd, mode);
  fs.fsyncSync(fd);
  if (!verifica(place, fd, inode, content)) refuse('no se pudo escribir el contenido');
  return { fd, inode };
}
