// Listing a folder and reading a file.
import { attempt } from '../../../../base/answer.ts';
import { pathOf } from '../../../../base/main/open-folder.ts';
import { readWhole } from '../../../../base/main/read.ts';
import { MiB } from '../../../../base/sizes.ts';
import { refuse } from './failures.ts';
import { isSame, type Place, version } from './place.ts';

const FILES_LEER_MAX = 5 * MiB;
const FILES_LISTA_MAX = 5000;
/** How many entries are looked at, hidden ones included. */
const FILES_ESCANEO_MAX = 50_000;

export interface ListedEntry {
  name: string;
  dir: boolean;
  /** In bytes; 0 for a folder. */
  size: number;
  /** The time of the last change, in ms. */
  mtime: number;
  /** True for a file that has other names, too. */
  enlazado: boolean;
}

/**
 * Numbers inside names count by value, so "nota2" comes before "nota10"; case is ignored.
 */
const { compare } = new Intl.Collator('es', { numeric: true, sensitivity: 'base' });

/**
 * Uses the status of the entry itself, so links, pipes and the like are left out, as is an entry
 * whose status cannot be read.
 */
function entryIn({ fs }: Place, folder: string, name: string): ListedEntry | undefined {
  const status = attempt(() => fs.lstatSync(`${folder}/${name}`));
  const dir = status?.isDirectory() ?? false;
  if (!status || !(dir || status.isFile())) return undefined;
  const { size, mtimeMs, nlink } = status;
  return { name, dir, size: dir ? 0 : size, mtime: Math.floor(mtimeMs), enlazado: !dir && nlink > 1 };
}

export function list(place: Place, names: string[]): { items: ListedEntry[]; cortada: boolean } {
  const path = pathOf(place.carpeta(names));
  const items: ListedEntry[] = [];
  let cortada = false;
  const folder = place.fs.opendirSync(path, { bufferSize: 1024 });
  try {
    for (let looked = 1; !cortada; looked++) {
      const found = folder.readSync();
      if (!found) break;
      const entry = found.name.startsWith('.') ? undefined : entryIn(place, path, found.name);
      // The list is cut when one more showable entry turns up, not when it is full: exactly 5000
      // give `cortada` false, the 5001st makes it true and is dropped. Looking at entry 50,001
      // cuts it too, even if that one is hidden.
      cortada = looked > FILES_ESCANEO_MAX || (entry !== undefined && items.length === FILES_LISTA_MAX);
      if (entry && !cortada) items.push(entry);
    }
  } finally {
    folder.closeSync();
  }
  // Folders come first: for a folder `b` and a file `a` the difference is 1, which puts `b` ahead.
  // Names decide only within the same kind.
  items.sort((a, b) => Number(b.dir) - Number(a.dir) || compare(a.name, b.name));
  return { items, cortada };
}

/**
 * Takes the status before and after reading and compares both, so that the bytes and `ver` belong
 * together. A later save hands `ver` back to prove which text it replaces.
 */
export function read(place: Place, parent: number, name: string) {
  const fd = place.abre(parent, name, place.fs.constants.O_RDONLY);
  const before = place.estado(fd);
  const size = Number(before.size);
  if (!before.isFile()) refuse('no es un archivo');
  if (before.nlink > 1n) refuse('este archivo tiene otros nombres (enlace duro): no se abre desde aquí');
  if (size > FILES_LEER_MAX) return { grande: true, size };
  // The file may have grown since its status was taken, so the limit is checked again on what was
  // really read.
  const content = readWhole(place.fs, fd, size + 1);
  if (content.length > FILES_LEER_MAX) return { grande: true, size: content.length };
  const after = place.estado(fd);
  // A name that led elsewhere for a moment must not bring out a hidden or outside file.
  if (version(after) !== version(before) || !isSame(place.mira(parent, name), before) || after.nlink !== 1n)
    refuse('el archivo cambió mientras se leía: vuelve a abrirlo');
  return {
    size: content.length,
    ver: version(before),
    mtime: Number(before.mtimeMs),
    b64: content.toString('base64'),
  };
}
