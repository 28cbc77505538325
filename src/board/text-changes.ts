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
const ANCHOR = 64;
/** Each may look through the whole older text. */
const MOST_SEARCHES = 20;

export function changesIn(text: string, known: string): TextParts {
  const parts: TextParts = [];
  const fromEnd = known.length - text.length;
  let shift = 0;
  let searches = MOST_SEARCHES;

  for (let at = 0, end = 0; at < text.length; at = end) {
    end = pieceEnd(text, at, BLOCK);
    const block = text.slice(at, end);
    const found = [shift, fromEnd].find((by) => known.slice(at + by, end + by) === block);
    if (found !== undefined) {
      shift = found;
      parts.push([at + shift, end + shift]);
      continue;
    }
    parts.push(block);
    // What follows has moved by as much as the end of this block.
    const anchor = known.indexOf(block.slice(-ANCHOR), searches-- > 0 ? at + shift : Infinity);
    if (anchor >= 0) shift = anchor + Math.min(ANCHOR, block.length) - end;
  }
  return parts;
}

export const joinParts = (known: string, parts: TextParts): string =>
  parts.map((part) => (typeof part === 'string' ? part : known.slice(...part))).join('');
