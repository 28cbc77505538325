// One file of a two-copy document: how it is spelled, and what reading it can bring.
import { attempt, codeOf, messageOf } from '../answer.ts';
import { type Fields, isRecord } from '../json.ts';
import { KiB } from '../sizes.ts';
import { flush } from './flush.ts';
import { isMissing, readFileBufStrict, readHeadUtf8 } from './read.ts';
import type { FileSystem } from './services.ts';
import { changeMarkOf } from './status.ts';
import { PRIVATE } from './write.ts';

/** What the document was when one of its copies was set aside: its generation, and the ids it held. */
export interface Marks {
  _zuvTgApartada?: number;
  _zuvTgBase?: string[];
  /** Whatever its owner notes beside the value. */
  _zuvTgLinaje?: unknown;
}

interface Bytes {
  kind: 'bytes';
  content: Buffer;
  mtime: number;
}

/** A copy without a document. "unreadable" may read tomorrow and be the newer one; "corrupt" never will. */
export interface Fault {
  kind: 'unreadable' | 'corrupt';
  path: string;
  why: string;
  code?: string;
  /** Set when its bytes were read, and are no document. */
  wasRead?: true;
}

export interface Copy<T> {
  kind: 'document';
  path: string;
  gen: number;
  value: T;
  content: Buffer;
  mtime: number;
  apartada?: number;
  apartadaBase?: string[];
  linaje?: unknown;
}

export type Reading<T> = Copy<T> | Fault | { kind: 'missing' };

export type Validator<T> = (value: unknown) => value is T;

/** How the bytes of a copy spell its envelope, which is a JSON text. */
export interface Codec {
  generationKey: string;
  seal(text: string): Buffer;
  /** Gives the text. Throws for bytes that cannot be opened now, and may be tomorrow. */
  open(content: Buffer): string;
  /** Set where older files hold the value alone. It counts as generation 0. */
  bareValue?: true;
  /**
   * Set when the document has no identity. Between two copies of one generation the main file wins, however old it is,
   * and a copy that no cut save explains is another program's. Nobody takes back what was set aside.
   */
  mainFirst?: true;
  /** Whether older versions wrote these bytes: a save replaces them even when it changes nothing. */
  isOld?(content: Buffer): boolean;
}

export const PLAIN: Codec = {
  generationKey: '_zuvTgGen',
  seal: (text) => Buffer.from(text),
  open: (content) => content.toString('utf8'),
};

export const TOO_BIG = 'ETOOBIG';

const WRONG_KIND_OF_PATH = ['EISDIR', 'ENOTDIR', 'ELOOP'];
const QUICK_BYTES = 4 * KiB;

export function isGeneration(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

/** Makes the bytes of a copy. The generation comes first, where `quickGeneration` finds it. */
export function sealEnvelope(gen: number, value: unknown, marks?: Marks, codec = PLAIN): Buffer {
  return codec.seal(JSON.stringify({ [codec.generationKey]: gen, ...marks, value }));
}

export function writeDraft(fs: FileSystem, path: string, content: Buffer): void {
  fs.writeFileSync(path, content, { mode: PRIVATE });
  flush(fs, path);
}

/** Whether nothing is there. Only "not found" says so. */
export function isAbsent(fs: FileSystem, path: string): boolean {
  try {
    fs.statSync(path);
    return false;
  } catch (failure) {
    return isMissing(failure);
  }
}

export function readBytes(fs: FileSystem, path: string, cap: number): Bytes | Fault | { kind: 'missing' } {
  try {
    const status = fs.statSync(path);
    if (!status.isFile()) return { kind: 'corrupt', path, why: `${path} is not a regular file` };
    if (status.size > cap) return { kind: 'unreadable', path, why: 'too-big', code: TOO_BIG };
    const content = readFileBufStrict(fs, path, cap);
    return content ? { kind: 'bytes', content, mtime: status.mtimeMs } : { kind: 'missing' };
  } catch (failure) {
    if (isMissing(failure)) return { kind: 'missing' };
    const code = codeOf(failure);
    return {
      kind: WRONG_KIND_OF_PATH.includes(code ?? '') ? 'corrupt' : 'unreadable',
      path,
      why: messageOf(failure),
      code,
    };
  }
}

function envelopeOf(parsed: unknown, { generationKey, bareValue }: Codec): Fields | undefined {
  if (isRecord(parsed) && Object.hasOwn(parsed, 'value') && isGeneration(parsed[generationKey])) return parsed;
  return bareValue && { [generationKey]: 0, value: parsed };
}

function openEnvelope<T>(path: string, { content, mtime }: Bytes, valid: Validator<T>, codec: Codec): Copy<T> | Fault {
  const corrupt = (why: string): Fault => ({ kind: 'corrupt', path, why, wasRead: true });
  let text: string;
  try {
    text = codec.open(content);
  } catch (failure) {
    return { kind: 'unreadable', path, why: messageOf(failure) };
  }
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (failure) {
    return corrupt(messageOf(failure));
  }
  const envelope = envelopeOf(parsed, codec);
  if (!envelope || !valid(envelope.value)) return corrupt('invalid_schema');
  const { _zuvTgApartada: apartada, _zuvTgBase: ids, _zuvTgLinaje: linaje, value } = envelope;
  return {
    kind: 'document',
    path,
    gen: Number(envelope[codec.generationKey]),
    value,
    content,
    mtime,
    apartada: isGeneration(apartada) ? apartada : undefined,
    apartadaBase: Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : undefined,
    linaje,
  };
}

/** Reads a copy. One with the bytes of its `twin` is not parsed again, and shares the twin's `content` and `value`. */
export function readCopy<T>(
  fs: FileSystem,
  path: string,
  cap: number,
  valid: Validator<T>,
  codec = PLAIN,
  twin?: Reading<T>,
): Reading<T> {
  const read = readBytes(fs, path, cap);
  if (read.kind !== 'bytes') return read;
  if (twin?.kind === 'document' && twin.content.equals(read.content)) return { ...twin, path, mtime: read.mtime };
  return openEnvelope(path, read, valid, codec);
}

/** The generation that the first bytes of a file show; -1 when they show none. */
export function quickGeneration(fs: FileSystem, path: string): number {
  const head = readHeadUtf8(fs, path, QUICK_BYTES, { keepPartialLine: true });
  return Number(/"_zuvTgGen":(\d+)/.exec(head)?.[1] ?? -1);
}

/** A text that changes when the file is replaced, touched, resized, created or removed. */
export function fingerprintOf(fs: FileSystem, path: string): string {
  return changeMarkOf(attempt(() => fs.statSync(path))) || 'ausente';
}
