// Long texts in pieces. Where a part changes, the pieces of the others stay the very same, and are not encoded again.

/** A text in pieces. What is written anew each time stands between them as an `Open` of its own. */
export type Pieces<Open> = readonly (Uint8Array | Open)[];

/** A text, in pieces unless it is short. */
export type Written<Open> = string | Pieces<Open>;

export interface Part<Open> {
  /** What the text is made from. The same object always has the same text. */
  of: object;
  text: Written<Open>;
}

/** Short neighbours, which share a piece. */
interface Group {
  parts: readonly object[];
  piece: Uint8Array;
}

/** How many characters make a piece. At most it has about twice as many. */
const LENGTH = 2 ** 14;

export function createJoiner<Open extends object>(encode: (text: string) => Uint8Array) {
  /** The groups by their first parts. */
  const groups = new WeakMap<object, Group>();
  const comma = encode(',');

  function groupAt(parts: readonly Part<Open>[], start: number, first: object): Group {
    const known = groups.get(first);
    if (known?.parts.every((part, at) => part === parts[start + at]?.of)) return known;
    const texts: string[] = [];
    let length = 0;
    for (const { of, text } of parts.slice(start)) {
      // The group ends where another one begins, which then may be as it was.
      const isFull = length > 2 * LENGTH || (length > LENGTH && groups.has(of));
      if (typeof text !== 'string' || isFull) break;
      texts.push(text);
      length += text.length;
    }
    const members = parts.slice(start, start + texts.length).map((part) => part.of);
    const group = { parts: members, piece: encode(texts.join()) };
    if (length > LENGTH) groups.set(first, group);
    return group;
  }

  function piecesOf(parts: readonly Part<Open>[]): Pieces<Open> {
    const pieces: (Uint8Array | Open)[] = [];
    let next = 0;
    for (const [at, { of, text }] of parts.entries()) {
      if (at < next) continue;
      if (at > 0) pieces.push(comma);
      const group = typeof text === 'string' ? groupAt(parts, at, of) : undefined;
      if (group) pieces.push(group.piece);
      else pieces.push(...(text as Pieces<Open>));
      next = at + (group?.parts.length ?? 1);
    }
    return pieces;
  }

  /** Joins `start`, the parts with commas between them, and `end`. */
  return function join(start: string | Open, parts: readonly Part<Open>[], end: string): Written<Open> {
    const texts = parts.map(({ text }) => text).filter((text) => typeof text === 'string');
    const length = texts.reduce((sum, text) => sum + text.length, 0);
    const isShort = texts.length === parts.length && length <= LENGTH;
    if (typeof start === 'string' && isShort) return start + texts.join() + end;
    return [typeof start === 'string' ? encode(start) : start, ...piecesOf(parts), encode(end)];
  };
}
