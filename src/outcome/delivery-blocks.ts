// How a reply says which of its text is the deliverable of which card or task.

import { withoutQuotedDirectives } from '../agents/quotations.ts';
import { systemClock } from '../base/clock.ts';
import { stretchesOutsideCode } from '../base/fences.ts';
import type { MaybeText } from '../base/prose.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { DeliveryScope } from '../conversations/reply-fields.ts';
import type { MaybeScopes, Scopes } from './scopes.ts';
import { deliveryWithout, request, type WaitRequest } from './user-waits.ts';

export interface DeliveryChunk {
  text: string;
  scopes: DeliveryScope[];
}

export interface DeliveryProtocol {
  /** What the sound blocks hold, also when the reply is not valid. */
  chunks: DeliveryChunk[];
  /** The reply has delivery markers. */
  structured: boolean;
  /** No marker is wrong and, with several scopes, each has a chunk. */
  valid: boolean;
}

const MARKER_LINE = /(?<![^\n])[^\n]*?@@ZUV:(?:end_)?delivery(?::|@@)[^\n]*/gi;
const OPENING = /^@@ZUV:delivery:\[([A-Za-z0-9]+)\]@@$/;
const CLOSING = '@@ZUV:end_delivery@@';

/** Every line outside code that holds something like a marker, well written or not. */
function* markerLines(text: string) {
  for (const { start, end } of stretchesOutsideCode(text)) {
    for (const { 0: line, index } of text.slice(start, end).matchAll(MARKER_LINE)) {
      yield { marker: line.trim(), start: start + index, end: start + index + line.length };
    }
  }
}

/** Reads the delivery blocks. Their chunks are as they were written. */
function readBlocks(text: string, scopes: Scopes): DeliveryProtocol {
  const chunks: DeliveryChunk[] = [];
  let structured = false;
  let valid = true;
  let depth = 0;
  /** The open block, as long as nothing is wrong with it. */
  let sound: { start: number; scopes: DeliveryScope[] } | undefined;
  for (const { marker, start, end } of markerLines(text)) {
    structured = true;
    if (marker === CLOSING && depth > 0) {
      depth--;
      if (sound) chunks.push({ text: text.slice(sound.start, start), scopes: sound.scopes });
      sound = undefined;
      continue;
    }
    const id = OPENING.exec(marker)?.[1];
    if (id) depth++;
    const named = id && depth === 1 ? scopes.filter((scope) => (scope.cardId || scope.owner) === id) : [];
    sound = named.length > 0 ? { start: end, scopes: named } : undefined;
    if (!sound) valid = false;
  }
  return { chunks, structured, valid: valid && depth === 0 };
}

/**
 * Reads which of the reply's text is the deliverable of which card or task. Only cards show an answer of their own. The
 * only scope of a turn needs no block, and without cards the whole reply is the deliverable, whatever is wrong with its
 * blocks.
 */
export function deliveryProtocol(
  text: MaybeText,
  scopes: MaybeScopes,
  requests: readonly WaitRequest[] = request(text),
): DeliveryProtocol {
  const reply = withoutQuotedDirectives(text ?? '');
  const all = scopes ?? [];
  const { chunks: blocks, structured, valid } = readBlocks(reply, all);
  const clean = deliveryWithout(requests);
  const cleaned = (written: readonly DeliveryChunk[]) =>
    written.map((chunk) => ({ ...chunk, text: clean(chunk.text) })).filter((chunk) => chunk.text);
  const whole = () => cleaned([{ text: reply, scopes: [...all] }]);

  const chunks = !structured && all.length === 1 ? whole() : cleaned(blocks);
  const delivered = new Set(chunks.flatMap((chunk) => chunk.scopes));
  const isSound = valid && (all.length < 2 || all.every((scope) => delivered.has(scope)));
  const isPlain = all.length > 0 && all.every(({ cardId }) => cardId === null);
  return !isSound && isPlain ? { chunks: whole(), structured, valid: true } : { chunks, structured, valid: isSound };
}

export function deliveryChunks(
  text: MaybeText,
  scopes: MaybeScopes,
  requests?: readonly WaitRequest[],
): DeliveryChunk[] {
  return deliveryProtocol(text, scopes, requests).chunks;
}

/** The hidden messages that keep the reply's chunks in the history. */
export function deliveryMessages(
  text: MaybeText,
  scopes: MaybeScopes,
  ts = systemClock.now(),
  requests?: readonly WaitRequest[],
): ChatMessage[] {
  return deliveryChunks(text, scopes, requests).map((chunk) => ({
    role: 'assistant',
    content: chunk.text,
    _deliveryChunk: chunk.text,
    _hidden: true,
    _deliveryScopes: chunk.scopes,
    _countedDraftOwners: [...new Set(chunk.scopes.map((scope) => scope.owner))],
    ts,
  }));
}
