// Where a copy that cannot be used goes, instead of being written over. What may yet be taken back waits in a slot: three
// fixed names beside each copy. What was read and is no document gets a name of its own, under which it stays.
import { basename, dirname, join } from 'node:path';
import { attempt } from '../answer.ts';
import { flush } from './flush.ts';
import { readFileBufBounded } from './read.ts';
import type { FileSystem } from './services.ts';
import { type Copy, type Fault, isAbsent, PLAIN, readCopy, type Validator } from './two-copy-envelope.ts';

const RANURAS = ['.inaccesible', '.inaccesible-2', '.inaccesible-3'];

/** The name of a damaged copy beside which there was no better one. Only the user deletes it. */
const LAST_LEFT = '.corrupt-';

/** The name of one whose twin was sound. Of these a few stay: a program may damage the file again and again. */
const SPARE = '.unread-';
const SPARES_KEPT = 3;

/** A copy to be set aside, and whether its bytes were read and are no document. */
export type Useless = Pick<Fault, 'path' | 'wasRead'>;

export interface Slots<T> {
  /** The set-aside documents that can be read, highest generation first. What turns out damaged leaves its slot. */
  rescata(): Copy<T>[];
  /** Whether a slot is taken. */
  hayApartadas(): boolean;
  /** Moves a copy aside that cannot be read: a rename needs none of its bytes. False when it stays. */
  moveAside(copia: Useless): boolean;
  /** Puts the bytes of a copy aside that the next write goes over. True once they are safe there. */
  copyAside(copia: Useless): boolean;
  /** Empties a slot whose document was taken back. False when the file is still there. */
  release(slot: string): boolean;
}

export function createSlots<T>(
  fs: FileSystem,
  copies: string[],
  cap: number,
  valid: Validator<T>,
  ahora: () => number,
  codec = PLAIN,
): Slots<T> {
  const all = RANURAS.flatMap((suffix) => copies.map((copia) => ({ copia, path: copia + suffix })));
  const slotsOf = (copia: string) => RANURAS.map((suffix) => copia + suffix);
  const statusIfAny = (path: string) => attempt(() => fs.statSync(path));

  function release(slot: string): boolean {
    attempt(() => fs.unlinkSync(slot));
    return isAbsent(fs, slot);
  }

  function ownName(copia: string, kind: string): string {
    let time = ahora();
    while (fs.lstatSync(`${copia}${kind}${time}`, { throwIfNoEntry: false })) time++;
    return `${copia}${kind}${time}`;
  }

  function rescata(): Copy<T>[] {
    const documents: Copy<T>[] = [];
    for (const { copia, path } of all) {
      if (!statusIfAny(path)) continue;
      const read = readCopy(fs, path, cap, valid, codec);
      if (read.kind === 'document') documents.push(read);
      if (read.kind === 'corrupt') attempt(() => fs.renameSync(path, ownName(copia, LAST_LEFT)));
    }
    return documents.sort((a, b) => b.gen - a.gen);
  }

  /** A free slot; where nobody takes anything back, else the oldest. */
  function ranura(copia: string): string | undefined {
    const free = slotsOf(copia).find((path) => isAbsent(fs, path));
    if (free || !codec.mainFirst) return free;
    const taken = slotsOf(copia).flatMap((path) => ({ path, mtime: statusIfAny(path)?.mtimeMs ?? Infinity }));
    return taken.sort((a, b) => a.mtime - b.mtime)[0]?.path;
  }

  /** The spare copies, the oldest first. */
  function sparesOf(copia: string): string[] {
    const start = basename(copia) + SPARE;
    const names = fs.readdirSync(dirname(copia)).filter((name) => name.startsWith(start));
    return names.sort().map((name) => join(dirname(copia), name));
  }

  /** The one of these files that holds the bytes already. While a repair fails, every read meets the same copy again. */
  function fileHolding(copia: string, size: number, files: string[]): string | undefined {
    const alike = files.filter((path) => statusIfAny(path)?.size === size);
    const content = alike.length > 0 && readFileBufBounded(fs, copia, cap);
    return content ? alike.find((path) => readFileBufBounded(fs, path, cap)?.equals(content)) : undefined;
  }

  function moveAside({ path, wasRead }: Useless): boolean {
    const place = wasRead ? ownName(path, LAST_LEFT) : ranura(path);
    if (place) fs.renameSync(path, place);
    return place !== undefined;
  }

  function copyAside({ path, wasRead }: Useless): boolean {
    const status = fs.statSync(path);
    if (!status.isFile()) return false;
    const holding = fileHolding(path, status.size, wasRead ? sparesOf(path) : slotsOf(path));
    const place = holding ?? (wasRead ? ownName(path, SPARE) : ranura(path));
    if (!place) return false;
    if (!holding) {
      fs.copyFileSync(path, place);
      attempt(() => fs.utimesSync(place, status.atime, status.mtime));
    }
    flush(fs, place);
    if (wasRead) for (const old of sparesOf(path).slice(0, -SPARES_KEPT)) attempt(() => fs.unlinkSync(old));
    return true;
  }

  return {
    rescata,
    release,
    hayApartadas: () => all.some(({ path }) => !isAbsent(fs, path)),
    moveAside: (copia) => attempt(() => moveAside(copia)) ?? false,
    copyAside: (copia) => attempt(() => copyAside(copia)) ?? false,
  };
}
