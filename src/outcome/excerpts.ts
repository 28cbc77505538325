import type { Span } from '../base/fences.ts';
import { findText } from '../base/find.ts';
import type { MaybeText } from '../base/prose.ts';
import { type DeliverablePart, deliverableParts, joinParts, type MaybeMessages, type MaybeOwners } from './assembly.ts';
import { type DeliveryChunk, deliveryChunks } from './delivery-blocks.ts';
import type { MaybeScopes } from './scopes.ts';
import { cuts, visible } from './visible.ts';

function locate(text: string, wanted: string, from: number, what: string): Span {
  const start = findText(text, wanted, from);
  if (start < 0) throw new Error(`Review delivery mapping could not locate ${what}.`);
  return { start, end: start + wanted.length };
}

/** Where each chunk stands in the full text, in ascending order. */
function* placedChunks(full: string, parts: DeliverablePart[], scopes: MaybeScopes) {
  let partsEnd = 0;
  for (const part of parts) {
    const shown = visible(part.text);
    if (!shown) continue;
    const place = locate(full, shown, partsEnd, 'an approved part');
    partsEnd = place.end;
    const chunks =
      part.scopes?.length === 1 ? [{ text: shown, scopes: [...part.scopes] }] : deliveryChunks(part.text, scopes);
    let chunksEnd = 0;
    for (const chunk of chunks) {
      const { start, end } = locate(shown, chunk.text, chunksEnd, 'a scoped chunk');
      chunksEnd = end;
      yield { start: place.start + start, end: place.start + end, scopes: chunk.scopes };
    }
  }
}

/** The part of a span that a cap of `count` words leaves of the full text. */
function excerptsOf(full: string, count: number | null | undefined): (span: Span) => string {
  const words = [...full.matchAll(/\S+/g)];
  if (!cuts(count, words.length)) return ({ start, end }) => full.slice(start, end);
  const lastKept = words[count - 1]?.index ?? 0;
  const isEdge = (at: number) => !full[at]?.trim();
  return ({ start, end }) =>
    [...full.slice(start, end).matchAll(/\S+/g)]
      .filter(({ 0: word, index }) => {
        const at = start + index;
        return at <= lastKept && isEdge(at - 1) && isEdge(at + word.length);
      })
      .map(([word]) => word)
      .join(' ');
}

/** Each scope's share of the assembled deliverable, after the whole was cut to `count` words. */
export function reviewedDeliveries(
  text: MaybeText,
  messages: MaybeMessages,
  owners: MaybeOwners,
  scopes?: MaybeScopes,
  count?: number | null,
  raw?: MaybeText,
): DeliveryChunk[] {
  const parts = deliverableParts(text, messages, owners, scopes, raw);
  const full = visible(joinParts(parts));
  const excerptOf = excerptsOf(full, count);
  return [...placedChunks(full, parts, scopes)]
    .map((chunk) => ({ text: excerptOf(chunk), scopes: chunk.scopes }))
    .filter((excerpt) => excerpt.text);
}
