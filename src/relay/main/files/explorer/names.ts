import { randomHex } from '../../../../base/ids.ts';
import { refuse } from './failures.ts';

const PATH_MAX = 2048;
const NAME_BYTES_MAX = 255;
const TAIL_BYTES_MAX = 170;

const isHidden = (name: string) => name.startsWith('.');

/** The names on a path below the root. Nothing hidden is ever reached, nor anything above. */
export function trozos(given: unknown): string[] {
  const path = String(given ?? '');
  if (path.length > PATH_MAX || /[\0\\]/.test(path)) refuse('ruta no válida');
  const names = path.split('/').filter(Boolean);
  if (names.some((name) => isHidden(name) || Buffer.byteLength(name) > NAME_BYTES_MAX)) refuse('ruta no permitida');
  return names;
}

/** Why something lies in the trash: it was deleted, it is what a save replaced, or somebody else's text was replaced. */
export type Fate = '' | '-anterior' | '-conflicto';

/** A new name in the trash, which ends like the path of what gets it. */
export function nombrePap(now: number, names: string[], fate: Fate): string {
  const tail = Buffer.from(names.join('__')).subarray(-TAIL_BYTES_MAX);
  // A character of which only the end is left is dropped.
  const start = tail.findIndex((byte) => (byte & 0xc0) !== 0x80);
  return `${now}-${randomHex(3)}${fate}-${tail.toString('utf8', start)}`;
}
