// The situations that a load of the board and a load of the layout both meet.
import { attempt } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { NotReadable } from '../../../base/main/two-copy.ts';
import { type Copy, type Fault, TOO_BIG } from '../../../base/main/two-copy-envelope.ts';
import type { Useless } from '../../../base/main/two-copy-slots.ts';
import type { Unreadable } from '../../../workspaces/stored.ts';
import type { Recovery } from '../../recovery.ts';
import {
  type Base,
  baseAt,
  isUnchangedSince,
  type Kept,
  type Read,
  readNow,
  repair,
  type Stored,
  statedBase,
  take,
  write,
} from './kept.ts';

export const UNREADABLE_COPY = 'copia ilegible (E/S)';
const DAMAGED =
  'sus archivos están dañados. Si siguen así diez minutos, se apartan en esa carpeta y se vuelve a guardar';
export const DIVERGENT_COPY = 'copia divergente sin ranura libre';

/** Why nothing can be written, as the user is told. */
export const reasonOf = ({ why, faults }: NotReadable) => (faults.every(({ wasRead }) => wasRead) ? DAMAGED : why);

const PATIENCE_MS = 10 * MINUTE;
const MERGE_PAUSE_MS = MINUTE;

/** Where the board and the layout differ. */
export interface LoadRules<T> {
  /** The value to publish; undefined when the copies add nothing. */
  recover(recovery: Recovery<T>): T | undefined;
  /** Whether that value may take twice the cap. */
  sinTope: boolean;
  /** The undo photo that a copy needs before it goes, if any. */
  photoOf(copy: T, recovery: Recovery<T>, merged: T | undefined): string | undefined;
  /** Brings two copies that disagree into line. */
  realign(read: Read<T>, taken: Stored<T>): 'go-on' | 'read-again' | 'no-slot';
  /** This computer's last save, where that outlives the process. */
  lastSave?(): Stored<T> | undefined;
}

/** `taken` is the document as it was read, before any repair. */
type Outcome<T> = { ok: true; taken: Stored<T> } | Unreadable<T>;

function readOnly<T>(kept: Kept<T>, why: string, shown?: { gen: number; value: T | null }): Unreadable<T> {
  kept.cargado = undefined;
  return { ok: false, readOnly: true, why, ...(shown && { incierto: true, value: shown.value, gen: shown.gen }) };
}

function dropBaseWithoutSlots<T>(kept: Kept<T>): void {
  if (kept.base && !kept.document.hayApartadas()) kept.base = undefined;
}

/** Takes over the base that a document states. It holds as long as any slot is occupied, readable or not. */
function followBase<T>(kept: Kept<T>, read: Read<T>): void {
  kept.base ??= statedBase(read);
  dropBaseWithoutSlots(kept);
}

/** Moves copies aside that cannot be read. They get ten minutes to come back; one above the read cap never will. */
function giveUpOn<T>(kept: Kept<T>, faults: Fault[]): boolean {
  kept.inciertoDesde ??= kept.now();
  const isLate = kept.now() - kept.inciertoDesde >= PATIENCE_MS;
  if (!isLate && !faults.every(({ code }) => code === TOO_BIG)) return false;
  if (!faults.map(kept.document.moveAside).every(Boolean)) return false;
  kept.inciertoDesde = undefined;
  return true;
}

const lastKnown = <T>(kept: Kept<T>, rules: LoadRules<T>) => (kept.last?.value ? kept.last : rules.lastSave?.());

/** Goes on without a readable copy. False while the copies may come back. */
function giveUpOnBoth<T>(kept: Kept<T>, rules: LoadRules<T>, { faults }: NotReadable): boolean {
  if (!giveUpOn(kept, faults)) return false;
  const last = lastKnown(kept, rules);
  kept.sustituto = last;
  kept.base = baseAt(kept, last ?? { gen: 0, value: null });
  return true;
}

/**
 * Has this computer's last save take the place of a document that is gone, also when the run that gave it up was cut short.
 * Undefined without a last save: the document is a new one, and nothing is written before somebody saves.
 */
function beginAgain<T>(kept: Kept<T>, rules: LoadRules<T>, read: Read<T>): Outcome<T> | undefined {
  const last = kept.sustituto ?? rules.lastSave?.();
  if (!last?.value) return undefined;
  const written = repair(kept, { ...read, gen: last.gen, value: last.value, linaje: last.linaje }, last);
  return written.ok ? load(kept, rules) : readOnly(kept, written.error, last);
}

/** Saves the bytes of a losing or corrupt copy before a write goes over them. True when there is no such copy. */
export function setAside<T>(kept: Kept<T>, read: Read<T>, copy: Useless | undefined): boolean {
  if (!copy) return true;
  if (!kept.document.copyAside(copy)) return false;
  if (!copy.wasRead) kept.base ??= baseAt(kept, read);
  return true;
}

/**
 * Saves the undo photo that a copy needs. True when nothing is lost with the copy: `photoOf` asks for no photo, or the
 * photo was saved.
 */
export function keepPhoto<T>(kept: Kept<T>, photoOf: () => string | undefined): boolean {
  const saved = attempt(() => {
    const photo = photoOf();
    return photo === undefined || kept.photograph(photo);
  });
  return saved === true;
}

/** Removes copies of which nothing is lost. False when a copy stays on disk. */
function retira<T>(kept: Kept<T>, copies: Copy<T>[], photoOf: (copy: T) => string | undefined): boolean {
  const { document, fotografiadas } = kept;
  const staying = copies.filter(({ path, value }) => {
    if (!fotografiadas.has(path) && !keepPhoto(kept, () => photoOf(value))) return true;
    fotografiadas.add(path);
    if (!document.release(path)) return true;
    fotografiadas.delete(path);
    return false;
  });
  dropBaseWithoutSlots(kept);
  return staying.length === 0;
}

/**
 * What to publish over a loser that found no slot, since only the merge frees the slots. It is photographed and merged
 * with the others. Undefined when the copy must stay.
 */
function mergeWithoutSlot<T>(
  kept: Kept<T>,
  rules: LoadRules<T>,
  recovery: Recovery<T> & { live: Read<T> },
  value: T,
): T | undefined {
  const { perdedora } = recovery.live;
  if (!perdedora) return undefined;
  const all = { ...recovery, copies: [...recovery.copies, perdedora].sort((a, b) => b.gen - a.gen) };
  const merged = rules.recover(all) ?? value;
  return keepPhoto(kept, () => rules.photoOf(perdedora.value, all, merged)) ? merged : undefined;
}

/**
 * Merges the copies into the live document. True when a merge was published. A failure pauses the merges, so that
 * reading again cannot go on for ever.
 */
function takeBack<T>(kept: Kept<T>, rules: LoadRules<T>, read: Read<T>, copies: Copy<T>[], base: Base): boolean {
  const recovery = { live: read, copies, base };
  const value = rules.recover(recovery);
  const photoOf = (copy: T) => rules.photoOf(copy, recovery, value);
  if (value === undefined) {
    retira(kept, copies, photoOf);
    return false;
  }

  // The merge goes over both copies, also over one that has not been set aside yet.
  const isSafe = setAside(kept, read, read.perdedora ?? read.corrupta);
  const merged = isSafe ? value : mergeWithoutSlot(kept, rules, recovery, value);
  const gen = Math.max(read.gen, ...copies.map((copy) => copy.gen)) + 1;
  const written = merged === undefined ? undefined : write(kept, read, { gen, value: merged, sinTope: rules.sinTope });
  if (written?.ok) kept.fusionGen = gen;
  const whole = written?.ok === true && !written.partial;
  if (!whole || !retira(kept, copies, photoOf)) kept.fusionFallidaAt = kept.now();
  return written?.ok === true;
}

function recoverCopies<T>(kept: Kept<T>, rules: LoadRules<T>, read: Read<T>): boolean {
  const copies = kept.document.rescata();
  if (copies.length === 0) return false;
  kept.base ??= baseAt(kept, read);
  const paused = kept.fusionFallidaAt !== undefined && kept.now() - kept.fusionFallidaAt < MERGE_PAUSE_MS;
  return !paused && takeBack(kept, rules, read, copies, kept.base);
}

export function load<T>(kept: Kept<T>, rules: LoadRules<T>): Outcome<T> {
  const read = readNow(kept);
  if (!read.ok) {
    if (giveUpOnBoth(kept, rules, read)) return load(kept, rules);
    return readOnly(kept, reasonOf(read), kept.document.rescata()[0] ?? lastKnown(kept, rules));
  }
  const begun = read.value || read.incierto ? undefined : beginAgain(kept, rules, read);
  if (begun) return begun;
  followBase(kept, read);
  if (read.incierto) {
    if (!giveUpOn(kept, [read.incierto])) return readOnly(kept, UNREADABLE_COPY, read);
    kept.base = baseAt(kept, read);
    return load(kept, rules);
  }
  if (recoverCopies(kept, rules, read)) return load(kept, rules);

  // Copies that were left in disagreement are read again before any write, even if only their status failed to read.
  if (read.repair && !isUnchangedSince(kept, read)) return { ok: true, taken: take(kept, { ...read, huella: '' }) };
  const taken = take(kept, read);
  const next = read.repair ? rules.realign(read, taken) : 'go-on';
  if (next === 'read-again') return load(kept, rules);
  return next === 'no-slot' ? readOnly(kept, DIVERGENT_COPY, read) : { ok: true, taken };
}
