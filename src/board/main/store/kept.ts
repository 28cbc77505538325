// What the store remembers of the board or of the layout between calls, and the writes that keep it true.
import { type Answer, attempt } from '../../../base/answer.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { Found, Published, TwoCopyDocument } from '../../../base/main/two-copy.ts';
import type { Marks } from '../../../base/main/two-copy-envelope.ts';

/** A read, with the fingerprint that the files had before it. */
export type Read<T> = Found<T> & { huella: string };

export interface Stored<T> {
  gen: number;
  value: T | null;
  hash: string;
  bytes: number;
  huella: string;
  linaje?: unknown;
}

/** What the live document was when one of its copies was set aside. */
export interface Base {
  gen: number;
  ids: string[] | undefined;
}

/** The document that a write goes over. */
export type Origin<T> = Pick<Stored<T>, 'gen' | 'value' | 'huella' | 'linaje'>;

export interface Kept<T> {
  readonly document: TwoCopyDocument<T>;
  /** The ids that a base records of a value. */
  idsOf(value: T | null): string[];
  now(): number;
  /** Saves an undo photo; false when it could not. */
  photograph(json: string): boolean;
  /** What the envelope tells of a value that is made of the stored one. */
  linajeDe?(from: Origin<T>, value: T): unknown;

  /** The last good read or write. It outlives read-only spells, so that what another program wrote meanwhile shows. */
  last?: Stored<T>;
  /** `last`, while a write may build on it. */
  cargado?: Stored<T>;
  /** Held while any slot is occupied. It travels in every envelope, so that a restart still knows it. */
  base?: Base;
  /** When a copy was first found unreadable. */
  inciertoDesde?: number;
  /** The last document that was known when both copies were given up, until there is one again. */
  sustituto?: Stored<T>;
  /** The last generation that the page did not build: a merge, or a document from outside. An accepted save clears it. */
  fusionGen?: number;
  /** When a merge last failed, or left a copy behind. */
  fusionFallidaAt?: number;
  /** A repair turned the bytes of `gen` from one hash into another, without changing the content. */
  hashIgual?: { gen: number; de: string; a: string };
  /** Set-aside copies that have their undo photo but could not be removed yet. */
  readonly fotografiadas: Set<string>;
}

/** The base that the document itself states. */
export function statedBase<T>({ apartada, apartadaBase }: Found<T>): Base | undefined {
  return apartada === undefined ? undefined : { gen: apartada, ids: apartadaBase };
}

export function baseAt<T>(kept: Kept<T>, { gen, value }: Pick<Stored<T>, 'gen' | 'value'>): Base {
  return { gen, ids: kept.idsOf(value) };
}

export function marca(base: Base | undefined): Marks | undefined {
  return base && { _zuvTgApartada: base.gen, _zuvTgBase: base.ids };
}

export function readNow<T>({ document }: Kept<T>) {
  const huella = document.estadoFs();
  return { ...document.estado(), huella };
}

export function isUnchangedSince<T>(kept: Kept<T>, { huella }: { huella: string }): boolean {
  return kept.document.estadoFs() === huella;
}

/** `cargado`, unless the files changed. The generation gives away a restore that kept size and dates. */
export function ultimo<T>(kept: Kept<T>): Stored<T> | undefined {
  const { cargado } = kept;
  return cargado && isUnchangedSince(kept, cargado) && kept.document.genEnDisco() <= cargado.gen ? cargado : undefined;
}

export function sameContent<T>(a: Stored<T>, b: Stored<T>): boolean {
  return a.hash === b.hash || attempt(() => JSON.stringify(a.value) === JSON.stringify(b.value)) === true;
}

function remember<T>(kept: Kept<T>, stored: Stored<T>): Stored<T> {
  kept.last = stored;
  kept.cargado = stored;
  return stored;
}

/**
 * Takes what was read as the stored document. Whoever reads one from outside first, it stays foreign to the page's next
 * save.
 */
export function take<T>(kept: Kept<T>, { gen, value, content, huella, linaje }: Read<T>): Stored<T> {
  const stored = { gen, value, hash: sha256Hex(content), bytes: content.length, huella, linaje };
  if (kept.last && !sameContent(kept.last, stored)) kept.fusionGen = Math.max(kept.fusionGen ?? 0, gen);
  Object.assign(kept, { inciertoDesde: undefined, sustituto: undefined });
  return remember(kept, stored);
}

interface Writing<T> {
  gen: number;
  value: T;
  sinTope?: boolean;
  base?: Base;
  linaje?: unknown;
}

/** Writes over the files as `from` saw them, and over nothing else. */
export function write<T>(
  kept: Kept<T>,
  from: Origin<T>,
  { gen, value, sinTope, base = kept.base, linaje = kept.linajeDe?.(from, value) }: Writing<T>,
): Answer<Published> {
  const extra = { ...marca(base), _zuvTgLinaje: linaje };
  const written = kept.document.escribe(gen, value, { sinTope, extra, huella: from.huella });
  if (written.ok) {
    const { hash, bytes, huella } = written;
    remember(kept, { gen, value, hash, bytes, huella, linaje });
  }
  return written;
}

/** Gives both copies the winner's value under its own generation. A failure changes nothing; the next load tries again. */
export function repair<T>(kept: Kept<T>, read: Read<T>, { gen, value, hash }: Stored<T>): Answer<object> {
  if (value === null) return { ok: true };
  const written = write(kept, read, { gen, value, sinTope: true, base: kept.base ?? statedBase(read) });
  if (written.ok && written.hash !== hash) kept.hashIgual = { gen, de: hash, a: written.hash };
  return written;
}
