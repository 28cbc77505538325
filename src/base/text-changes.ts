// A long text, told by what has changed since another one: mostly it is one card of thousands, or the end of a chat.

/** The parts of a text in order: new text, or from where to where the older text stands here too. */
export type TextParts = (string | [from: number, to: number])[];

const ID = '"id":"';
const LONGEST_ID = 64;

/** Where a piece that begins at `start` ends: never between the two halves of a character. */
export function pieceEnd(text: string, start: number, size: number): number {
  const end = start + size;
  if (end >= text.length) return text.length;
  const last = text[end - 1] as string;
  return last >= '\ud800' && last <= '\udbff' ? end - 1 : end;
}

/** Compares two texts by blocks of `size`. Small ones take longer, and repeat less of what was there before. */
export function changesIn(text: string, known: string, size = 2 ** 14): TextParts {
  const parts: TextParts = [];
  const fromEnd = known.length - text.length;
  let shift = 0;
  let guess = 0;
  /** Where the last block or card was found. */
  let near = 0;
  /** Where the last card that was looked for begins. */
  let card = -1;
  let toSkip = 0;
  let pause = 1;

  for (let at = 0, end = 0; at < text.length; at = end) {
    end = pieceEnd(text, at, size);
    const block = text.slice(at, end);
    const found = [shift, guess, fromEnd].find((by) => at + by >= 0 && known.slice(at + by, end + by) === block);
    if (found !== undefined) {
      const last = parts[parts.length - 1];
      if (typeof last === 'object' && last[1] === at + found) last[1] = end + found;
      else parts.push([at + found, end + found]);
      [shift, near] = [found, end + found];
      continue;
    }
    parts.push(block);
    if (card >= end) continue;
    // The next card tells how far the rest has moved. Mostly it is the next one there too. A search that has to begin
    // anew passes through much of the text, so after each of them twice as many cards are skipped.
    card = text.indexOf(ID, end);
    if (card < 0) card = text.length;
    else if (--toSkip < 0) {
      const id = text.slice(card, card + LONGEST_ID);
      let place = known.indexOf(id, near);
      if (place < 0) {
        toSkip = pause *= 2;
        place = known.indexOf(id);
      }
      if (place >= 0) [guess, near] = [place - card, place];
    }
  }
  return parts;
}

export const joinParts = (known: string, parts: TextParts): string =>
  parts.map((part) => (typeof part === 'string' ? part : known.slice(...part))).join('');

/** The most pieces. More of them take longer to pass than a copy of the text. */
const MOST_PIECES = 1000;

function piecesBetween(pieces: readonly string[], from: number, to: number): string[] {
  const found: string[] = [];
  let start = 0;
  for (const piece of pieces) {
    if (start >= to) break;
    const end = start + piece.length;
    if (end > from) found.push(piece.slice(Math.max(0, from - start), to - start));
    start = end;
  }
  return found;
}

/** Does as `joinParts` with a text in pieces, which changes again and again: only `join('')` copies it, in the end. */
export function changePieces(pieces: readonly string[], parts: TextParts): string[] {
  const changed = parts.flatMap((part) => (typeof part === 'string' ? part : piecesBetween(pieces, ...part)));
  return changed.length > MOST_PIECES ? [changed.join('')] : changed;
}
