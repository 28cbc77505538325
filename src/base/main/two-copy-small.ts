// A two-copy document that is small enough to be read and saved whole, each in one step that nothing interleaves with.
// It makes no folder. Ask first whether the data root is there: on a drive that is away, the document reads as empty.
import { sha256Hex } from './hash.ts';
import type { Services } from './services.ts';
import { crearDocumento, type Found } from './two-copy.ts';
import { type Codec, PLAIN, type Validator } from './two-copy-envelope.ts';

interface SmallDocumentOptions<T> {
  file: string;
  /** The most bytes of the file. */
  cap: number;
  valid: Validator<T>;
  /** The value while neither copy exists. */
  empty(): T;
  /** Plain JSON, unless told otherwise. */
  codec?: Partial<Codec>;
  /** The error while a copy exists and none can be read. */
  unreadable: string;
  /** Joins what another program, such as a sync client, has put in place with what this process knew before. */
  merge?(onDisk: T, known: T): T;
}

export interface SmallDocument<T> {
  /** Reads the value, which is the caller's own. Throws while it cannot be read. */
  read(): T;
  /** Saves the value, unless the files hold it already. Throws when it could not be saved, and then nothing was. */
  save(value: T): void;
}

export function createSmallDocument<T>(
  services: Pick<Services, 'fs' | 'platform' | 'clock'>,
  { file, cap, valid, empty, unreadable, merge, ...options }: SmallDocumentOptions<T>,
): SmallDocument<T> {
  const codec: Codec = { ...PLAIN, bareValue: true, mainFirst: true, ...options.codec };
  const document = crearDocumento(services, file, cap, valid, services.clock.now, codec);
  /** The value that was last read or saved here, and the bytes of the copies in which it was. */
  let known: { hash: string; text: string } | undefined;

  function find(): Found<T> {
    const found = document.estado();
    if (!found.ok) throw new Error(unreadable);
    return found;
  }

  function joined(value: T, perdedora: Found<T>['perdedora'], join: (onDisk: T, known: T) => T): T {
    const both = perdedora ? join(value, perdedora.value) : value;
    return known ? join(both, JSON.parse(known.text)) : both;
  }

  function read(): T {
    const { value, content, perdedora } = find();
    // Both copies go when the user begins anew: nothing that was known comes back.
    if (value === null) known = undefined;
    if (value === null || !merge) return value ?? empty();
    const hash = sha256Hex(Buffer.concat([content, perdedora?.content ?? Buffer.alloc(0)]));
    if (known?.hash !== hash) known = { hash, text: JSON.stringify(joined(value, perdedora, merge)) };
    return JSON.parse(known.text);
  }

  function isSaved({ value, content, gen, repair, incierto }: Found<T>, text: string): boolean {
    if (value === null) return text === JSON.stringify(empty());
    return gen > 0 && !repair && !incierto && !codec.isOld?.(content) && text === JSON.stringify(value);
  }

  function save(value: T): void {
    if (!valid(value)) throw new Error('invalid_schema');
    const found = find();
    const text = JSON.stringify(value);
    if (isSaved(found, text)) return;
    const fault = found.incierto ?? found.corrupta;
    // Nobody has seen its bytes, and it may be the newer copy.
    if (fault && !fault.wasRead && !document.moveAside(fault)) throw new Error(unreadable);
    const written = document.escribe(found.gen + 1, value);
    if (!written.ok) throw new Error(written.error);
    known = { hash: written.hash, text };
  }

  return { read, save };
}
