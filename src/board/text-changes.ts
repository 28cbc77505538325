// A board's text, told by what has changed since another one: mostly it is one card of thousands.
import { pieceEnd } from '../shell/wire.ts';
import type { BoardSaveRequest } from './channels.ts';

/** The answer to changes since a text that the store does not know. Nothing has happened then. */
export const UNKNOWN_TEXT = 'unknown_text';

/** In order: new text, or from where to where the older text stands here too. */
export type TextParts = (string | [from: number, to: number])[];

/** It carries the whole text in `value`, or what has changed in it. `textName`: what later changes will call this text. */
export interface NamedSave extends BoardSaveRequest {
  changes?: { since: string; parts: TextParts };
  textName?: string;
}

const BLOCK = 2 ** 14;
const ID = '"id":"';
const LONGEST_ID = 64;

export function changesIn(text: string, known: string): TextParts {
  const parts: TextParts = [];
  const fromEnd = known.length - text.length;
  let shift = 0;
  let guess = 0;
  let next = 0;
  let missed = 0;

  for (let at = 0, end = 0; at < text.length; at = end) {
    end = pieceEnd(text, at, BLOCK);
    const block = text.slice(at, end);
    const found = [shift, guess, fromEnd].find((by) => at + by >= 0 && known.slice(at + by, end + by) === block);
    if (found !== undefined) {
      [shift, next, missed] = [found, end + found, 0];
      parts.push([at + found, next]);
      continue;
    }
    parts.push(block);
    missed++;
    // The next card tells how far the rest has moved. Such a search may pass through all that is left, so in a long new
    // text they become rarer.
    const id = Number.isInteger(Math.log2(missed)) ? text.indexOf(ID, end) : -1;
    const place = id < 0 ? -1 : known.indexOf(text.slice(id, id + LONGEST_ID), next);
    if (place >= 0) guess = place - id;
  }
  return parts;
}

export const joinParts = (known: string, parts: TextParts): string =>
  parts.map((part) => (typeof part === 'string' ? part : known.slice(...part))).join('');
