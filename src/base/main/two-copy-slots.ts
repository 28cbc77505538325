// Where a copy that cannot be used waits, instead of being written over: three fixed names beside each copy.
import { attempt } from '../answer.ts';
import { DAY } from '../durations.ts';
import { flush } from './flush.ts';
import { readFileBufBounded } from './read.ts';
import type { FileSystem } from './services.ts';
import { type Copy, isAbsent, PLAIN, readCopy, type Validator } from './two-copy-envelope.ts';

const RANURAS = ['.inaccesible', '.inaccesible-2', '.inaccesible-3'];

/** How long corrupt copies are kept: enough for a recovery by hand, and no longer than deleted things may be. */
const CORRUPT_KEPT_MS = 2 * DAY;

export interface Slots<T> {
  /** The set-aside documents that can be read, highest generation first. Clears corrupt slots that are old enough. */
  rescata(): Copy<T>[];
  hayApartadas(): boolean;
  /** Moves a copy that cannot be read into a slot: a rename needs none of its bytes. False when it stays. */
  moveAside(copia: string): boolean;
  /** Puts the bytes of a copy into a slot. True once they are safe there. */
  copyAside(copia: string): boolean;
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
  const all = RANURAS.flatMap((suffix) => copies.map((copy) => copy + suffix));
  const slotsOf = (copia: string) => RANURAS.map((suffix) => copia + suffix);
  const statusIfAny = (path: string) => attempt(() => fs.statSync(path));

  function release(slot: string): boolean {
    attempt(() => fs.unlinkSync(slot));
    return isAbsent(fs, slot);
  }

  function rescata(): Copy<T>[] {
    const documents: Copy<T>[] = [];
    for (const path of all) {
      const status = statusIfAny(path);
      if (!status) continue;
      const read = readCopy(fs, path, cap, valid, codec);
      if (read.kind === 'document') documents.push(read);
      if (read.kind === 'corrupt' && ahora() - status.ctimeMs > CORRUPT_KEPT_MS) release(path);
    }
    return documents.sort((a, b) => b.gen - a.gen);
  }

  /** Whether somebody may still take it back: a document, or bytes that were not read. */
  const isWanted = (slot: string) => !codec.mainFirst && readCopy(fs, slot, cap, valid, codec).kind !== 'corrupt';

  /** A free slot, else the oldest that nobody wants. */
  function ranura(copia: string): string | undefined {
    const free = slotsOf(copia).find((path) => isAbsent(fs, path));
    if (free) return free;
    const unwanted = slotsOf(copia).flatMap((path) => {
      const status = statusIfAny(path);
      return status && !isWanted(path) ? [{ path, mtime: status.mtimeMs }] : [];
    });
    return unwanted.sort((a, b) => a.mtime - b.mtime)[0]?.path;
  }

  /** The slot that holds these bytes already. While a repair fails, every read meets the same copy again. */
  function slotHolding(copia: string, size: number): string | undefined {
    const alike = slotsOf(copia).filter((path) => statusIfAny(path)?.size === size);
    const content = alike.length > 0 && readFileBufBounded(fs, copia, cap);
    return content ? alike.find((path) => readFileBufBounded(fs, path, cap)?.equals(content)) : undefined;
  }

  function moveAside(copia: string): boolean {
    const slot = ranura(copia);
    if (slot) fs.renameSync(copia, slot);
    return slot !== undefined;
  }

  function copyAside(copia: string): boolean {
    const status = fs.statSync(copia);
    if (!status.isFile()) return false;
    const holding = slotHolding(copia, status.size);
    const slot = holding ?? ranura(copia);
    if (!slot) return false;
    if (!holding) {
      fs.copyFileSync(copia, slot);
      attempt(() => fs.utimesSync(slot, status.atime, status.mtime));
    }
    flush(fs, slot);
    return true;
  }

  return {
    rescata,
    release,
    hayApartadas: () => all.some((path) => !isAbsent(fs, path)),
    moveAside: (copia) => attempt(() => moveAside(copia)) ?? false,
    copyAside: (copia) => attempt(() => copyAside(copia)) ?? false,
  };
}
