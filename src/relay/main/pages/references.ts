// How the user cites a note or a flow, and by what two references are the same.
import { type Fields, isRecord, textOf } from '../../../base/json.ts';
import { lastRequest } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { js } from './lines.ts';

export const REFERENCE_MAX = 60;
const MAX_REFS = 8;
const QUOTED_MAX = 80;

const ALLOWED = /^[\p{L}\p{N} ._-]+$/u;
const ACCENTS = /[\u0300-\u036f]/g;

const tidy = (text: string) => text.normalize('NFC').replace(/\s+/g, ' ').trim();

const isReference = (text: string) => text.length <= REFERENCE_MAX && ALLOWED.test(text) && tidy(text) === text;

/** The key of a reference: "Café" and "cafe" are one. */
export function normaliza(reference: string): string {
  return tidy(reference.normalize('NFD').replace(ACCENTS, '').toLowerCase());
}

/** What a page's file holds, by the keys of the references. */
export type Known = Map<string, unknown>;

/** What is wrong with the reference of a stored item; empty when nothing is, and the item is then known by it. */
export function refused(item: Fields, known: Known): string {
  const reference = textOf(item.ref);
  if (!isReference(reference)) return `referencia no válida: ${js(reference).slice(0, QUOTED_MAX)}`;
  const key = normaliza(reference);
  if (known.has(key)) return `referencia repetida: ${reference}`;
  known.set(key, item);
  return '';
}

function textOfPart(part: unknown): string {
  if (!isRecord(part)) return textOf(part);
  return part.type === undefined || part.type === 'text' ? textOf(part.text) : '';
}

/** What the user said last. The other side of a shared chat cites nothing of this one. */
export function ultimoUsuario(messages: readonly ChatMessage[]): string {
  const content: unknown = lastRequest(messages)?.content;
  return Array.isArray(content) ? content.map(textOfPart).join('\n') : textOf(content);
}

export interface Cited {
  refs: string[];
  /** The references beyond the first eight. */
  extras: string[];
  /** True when one of them was written with a colon, so it is no phrase that only looks like a citation. */
  isExplicit: boolean;
}

/** Finds what a text cites. `citation` captures a colon, if there is one, and the reference. */
export function citedIn(text: string, citation: RegExp): Cited {
  const found = new Map<string, string>();
  let isExplicit = false;
  for (const [, colon, written = ''] of text.matchAll(citation)) {
    const reference = tidy(written);
    const key = normaliza(reference);
    if (!isReference(reference) || found.has(key)) continue;
    found.set(key, reference);
    isExplicit ||= colon !== undefined;
  }
  const all = [...found.values()];
  return { refs: all.slice(0, MAX_REFS), extras: all.slice(MAX_REFS), isExplicit };
}
