// One JSON document in two files, the main one and its ".bak", which hold the same bytes at rest. A write publishes
// the ".bak" first, and that rename is the commit; a read takes the higher generation. Nothing here throws, and no
// state is kept: a document is its files.
import { dirname } from 'node:path';
import { type Answer, attempt, codeOf, messageOf } from '../answer.ts';
import { docsDistintos } from '../identity.ts';
import { flushFolder } from './flush.ts';
import { sha256Hex } from './hash.ts';
import type { Services } from './services.ts';
import {
  type Codec,
  type Copy,
  type Fault,
  fingerprintOf,
  isGeneration,
  type Marks,
  PLAIN,
  quickGeneration,
  type Reading,
  readCopy,
  sealEnvelope,
  type Validator,
  writeDraft,
} from './two-copy-envelope.ts';
import { createSlots, type Slots } from './two-copy-slots.ts';

/** The winning copy, and how the other one stands to it. With both copies missing: generation 0, null, no bytes. */
export interface Found<T> extends Pick<Copy<T>, 'gen' | 'content' | 'apartada' | 'apartadaBase' | 'linaje'> {
  ok: true;
  value: T | null;
  /** Whether the other copy is missing, corrupt or different. */
  repair?: boolean;
  /** Why the other copy cannot be read. It may be the newer one, so nothing may be written. */
  incierto?: Fault;
  /** The other copy when it is no ancestor of the winner: it has the same generation, or is another document. */
  perdedora?: Copy<T>;
  corrupta?: Fault;
}

export interface NotReadable {
  ok: false;
  why: string;
  /** What is wrong with the copies that are there. */
  faults: Fault[];
}

export interface Published {
  gen: number;
  hash: string;
  bytes: number;
  /** The fingerprint of the copies as this write left them. It covers nothing that came from outside meanwhile. */
  huella: string;
  /** Set when the folder could not be flushed. */
  dirsync?: false;
  /** Set when only the ".bak" was published. The new generation counts. */
  partial?: true;
}

interface WriteOptions {
  /** Doubles the cap, for writes that shrink the document or rewrite what was read. */
  sinTope?: boolean;
  extra?: Marks;
  /** The fingerprint that the write builds on. If the files have another just before the commit, it is given up. */
  huella?: string;
}

export interface TwoCopyDocument<T> extends Slots<T> {
  file: string;
  bak: string;
  estado(): Found<T> | NotReadable;
  escribe(gen: number, value: T, options?: WriteOptions): Answer<Published>;
  /** The fingerprint of both copies. */
  estadoFs(): string;
  /** The higher of the generations that the copies' first bytes show; -1 without any. */
  genEnDisco(): number;
  sincronizaDir(): boolean;
}

/** The error of a write that another program got ahead of. */
export const CHANGED_MEANWHILE = 'changed';

/** The most bytes that a read admits: what the largest write can publish. */
export function readCapOf(max: number): number {
  return 2 * max;
}

export function draftOf(copy: string): string {
  return `${copy}.tmp`;
}

const secondOf = (main: string) => `${main}.bak`;

/** Whether a save that was cut has left this copy behind: the main one, by one generation. */
const isLeftBehind = <T>(other: Copy<T>, winner: Copy<T>) =>
  other.gen + 1 === winner.gen && winner.path === secondOf(other.path);

function diverges<T>(winner: Copy<T>, other: Copy<T>, { mainFirst }: Codec): boolean {
  if (other.gen === winner.gen || docsDistintos(winner.value, other.value)) return true;
  return mainFirst === true && !isLeftBehind(other, winner);
}

function found<T>(winner: Copy<T>, other: Reading<T>, codec: Codec): Found<T> {
  const { gen, value, content, apartada, apartadaBase, linaje } = winner;
  const read: Found<T> = { ok: true, gen, value, content, apartada, apartadaBase, linaje };
  if (other.kind === 'missing') return { ...read, repair: true };
  if (other.kind !== 'document') {
    return other.kind === 'corrupt' ? { ...read, repair: true, corrupta: other } : { ...read, incierto: other };
  }
  if (other.content === content) return read;
  return { ...read, repair: true, perdedora: diverges(winner, other, codec) ? other : undefined };
}

function choose<T>(main: Reading<T>, second: Reading<T>, codec: Codec): Found<T> | NotReadable {
  if (second.kind === 'document') {
    if (main.kind !== 'document' || (second.gen - main.gen || (codec.mainFirst ? 0 : second.mtime - main.mtime)) > 0)
      return found(second, main, codec);
  }
  if (main.kind === 'document') return found(main, second, codec);
  const faults = [main, second].filter((copy): copy is Fault => 'why' in copy);
  if (!faults[0]) return { ok: true, gen: 0, value: null, content: Buffer.alloc(0) };
  return { ok: false, why: faults[0].why, faults };
}

export function crearDocumento<T>(
  disk: Pick<Services, 'fs' | 'platform'>,
  file: string,
  max: number,
  valid: Validator<T>,
  ahora: () => number,
  codec = PLAIN,
): TwoCopyDocument<T> {
  const { fs } = disk;
  const bak = secondOf(file);
  const readCap = readCapOf(max);
  const ofBoth = (main: string, second = fingerprintOf(fs, bak)) => `${main}|${second}`;
  const estadoFs = () => ofBoth(fingerprintOf(fs, file));
  const sincronizaDir = () => flushFolder(disk, dirname(file));

  function estado(): Found<T> | NotReadable {
    const main = readCopy(fs, file, readCap, valid, codec);
    return choose(main, readCopy(fs, bak, readCap, valid, codec, main), codec);
  }

  function discardDrafts(): void {
    for (const copy of [file, bak]) attempt(() => fs.unlinkSync(draftOf(copy)));
  }

  /**
   * Publishes the ".bak", and answers the fingerprint that the main copy had then. It makes no folder: a data root that
   * was moved, or whose drive was pulled, would come back empty, and the next start would open that.
   */
  function commit(content: Buffer, huella: string | undefined): string {
    discardDrafts();
    for (const copy of [file, bak]) writeDraft(fs, draftOf(copy), content);
    const main = fingerprintOf(fs, file);
    if (huella !== undefined && huella !== ofBoth(main)) throw new Error(CHANGED_MEANWHILE);
    fs.renameSync(draftOf(bak), bak);
    return main;
  }

  /** Publishes the main copy, unless another program wrote it during the flushes. Then the next read judges that. */
  function publishMain(before: string): Pick<Published, 'huella' | 'dirsync' | 'partial'> {
    const second = fingerprintOf(fs, bak);
    const flags: Pick<Published, 'dirsync'> = sincronizaDir() ? {} : { dirsync: false };
    try {
      if (fingerprintOf(fs, file) !== before) throw new Error(CHANGED_MEANWHILE);
      fs.renameSync(draftOf(file), file);
    } catch {
      discardDrafts();
      return { huella: ofBoth(before, second), ...flags, partial: true };
    }
    const huella = ofBoth(fingerprintOf(fs, file), second);
    return sincronizaDir() ? { huella, ...flags } : { huella, dirsync: false };
  }

  function escribe(gen: number, value: T, { sinTope, extra, huella }: WriteOptions = {}): Answer<Published> {
    if (!isGeneration(gen)) return { ok: false, error: 'invalid' };
    let content: Buffer;
    let main: string;
    try {
      content = sealEnvelope(gen, value, extra, codec);
      if (content.length > (sinTope ? readCap : max)) return { ok: false, error: 'too-big' };
      main = commit(content, huella);
    } catch (failure) {
      discardDrafts();
      return { ok: false, error: codeOf(failure) ?? messageOf(failure) };
    }
    return { ok: true, gen, ...publishMain(main), hash: sha256Hex(content), bytes: content.length };
  }

  return {
    ...createSlots(fs, [file, bak], readCap, valid, ahora, codec),
    file,
    bak,
    estado,
    escribe,
    estadoFs,
    genEnDisco: () => Math.max(quickGeneration(fs, file), quickGeneration(fs, bak)),
    sincronizaDir,
  };
}
