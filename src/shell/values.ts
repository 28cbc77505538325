// Values cross as JSON. What JSON cannot say becomes a text that begins with MARK; byte arrays travel beside it.

// Taken now, because this also runs in a page that may replace them later.
const { parse, stringify } = JSON;
const { is, keys } = Object;
const { isArray } = Array;
const { isView } = ArrayBuffer;
const { isFinite: isOrdinary } = Number;

const MARK = '\0';
const OPENING = '"\\u0000';
const DEEPEST = 500;
const LONGEST_RUN = 2 ** 18;
/** A registered symbol, because each of the application's scripts has its own copy of this module. */
const ENCODED = Symbol.for('shell.encoded');

export interface Encoded {
  text: string;
  blobs: Uint8Array[];
}

/** Stands for a value without byte arrays that `encode` has already turned into this text, perhaps in another thread. */
export const asEncoded = (text: string): object => ({ [ENCODED]: text });

/**
 * Functions and symbols count as undefined and `__proto__` keys are dropped. Throws on cycles, maps and sets.
 * With `runs`, a long list is put there as several short ones, so that the receiver never parses much at a time.
 * With `blobs`, the text can become part of one that has these byte arrays already.
 */
export function encode(root: unknown, runs?: string[], blobs: Uint8Array[] = []): Encoded {
  function blob(tag: string, bytes: Uint8Array): string {
    blobs[blobs.length] = bytes;
    return `${OPENING}${tag}${blobs.length - 1}"`;
  }

  function write(value: unknown, depth: number): string {
    if (typeof value === 'string') return stringify(value !== '' && value[0] === MARK ? `${MARK}s${value}` : value);
    if (typeof value === 'number') {
      if (is(value, -0)) return '-0';
      return isOrdinary(value) ? `${value}` : `${OPENING}n${value}"`;
    }
    if (typeof value === 'boolean' || value === null) return `${value}`;
    if (typeof value === 'bigint') return `${OPENING}i${value}"`;
    if (typeof value !== 'object') return `${OPENING}u"`;
    if (depth > DEEPEST) throw new TypeError('A value that contains itself cannot be sent');
    return isArray(value) ? writeList(value, depth + 1) : writeObject(value, depth + 1);
  }

  function writeList(list: unknown[], depth: number): string {
    let text = '';
    let earlier = '';
    for (let i = 0; i < list.length; i++) {
      text += (text ? ',' : '') + write(list[i], depth);
      if (runs && (text.length > LONGEST_RUN || (earlier && i === list.length - 1))) {
        earlier += `${earlier ? ',' : ''}${runs.length}`;
        runs[runs.length] = `[${text}]`;
        text = '';
      }
    }
    return earlier ? `${OPENING}l${earlier}"` : `[${text}]`;
  }

  function writeObject(value: object, depth: number): string {
    const encoded = (value as { [ENCODED]?: string })[ENCODED];
    if (encoded !== undefined) return encoded;
    if (isView(value)) return blob('b', new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
    if (value instanceof ArrayBuffer) return blob('a', new Uint8Array(value));
    if (value instanceof Date) return `${OPENING}d${+value.getTime()}"`;
    if (value instanceof Map || value instanceof Set) throw new TypeError('A map or a set cannot be sent');
    const names = keys(value);
    let text = '';
    for (let i = 0; i < names.length; i++) {
      const name = names[i] as keyof typeof value;
      if (name !== '__proto__') text += `${text ? ',' : ''}${stringify(name)}:${write(value[name], depth)}`;
    }
    return `{${text}}`;
  }

  return { text: write(root, 0), blobs };
}

/** Each blob must own its whole buffer. `runs` are those that came before this text, decoded. */
export function decode({ text, blobs }: Encoded, runs: unknown[] = []): unknown {
  function unmark(tag: string | undefined, rest: string): unknown {
    if (tag === 's') return rest;
    if (tag === 'n') return +rest;
    if (tag === 'i') return BigInt(rest);
    if (tag === 'd') return new Date(+rest);
    if (tag === 'l') return rest.split(',').flatMap((run) => runs[+run]);
    if (tag === 'b') return blobs[+rest];
    return tag === 'a' ? blobs[+rest]?.buffer : undefined;
  }

  function revive(value: unknown): unknown {
    if (typeof value === 'string') return value !== '' && value[0] === MARK ? unmark(value[1], value.slice(2)) : value;
    if (typeof value !== 'object' || value === null) return value;
    const record = value as Record<string, unknown>;
    const names = keys(record);
    for (let i = 0; i < names.length; i++) record[names[i] as string] = revive(record[names[i] as string]);
    return record;
  }

  return text.includes(OPENING) ? revive(parse(text)) : parse(text);
}
