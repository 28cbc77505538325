// The generation that a board rests on stands first in its text, so that it can change without making the text anew.
import { attempt } from '../../../base/answer.ts';
import type { BoardDocument } from '../../records.ts';

/** The document with its generation and its identity in front. It may still have to be normalized. */
export const stamped = (document: object, rev: number): BoardDocument =>
  Object.assign({ rev, docId: undefined }, document as BoardDocument, { rev });

/** The board's text on another generation, and with the identity that its first save has given it. */
export function restamp(text: string, rev: number, docId?: string): string {
  return text.replace(/^\{"rev":-?\d+/, () => JSON.stringify({ rev, docId }).slice(0, -1));
}

/** All that the user sees of a board, as a text. */
export const contentText = (document: object) => JSON.stringify({ ...document, rev: undefined, docId: undefined });

export function isTextOf(text: string, document: object): boolean {
  return attempt(() => contentText(JSON.parse(text)) === contentText(document)) ?? false;
}
