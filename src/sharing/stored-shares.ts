// How page storage holds the shares. Every chat of a workspace comes with the same prompt and rules, so their texts stand
// there once, and each chat names their places.
import { type Fields, isRecord, parseJson, recordOf } from '../base/json.ts';
import { readOwnerContext } from './chats/owner-context.ts';
import type { ChatShareRecord } from './records.ts';

/** No chat has this id. */
const TEXTS = 'texts:';

/** Each record holds its own texts in older versions. */
function contextOf(stored: unknown, texts: unknown): ChatShareRecord['ownerCtx'] {
  if (!Array.isArray(stored) || !Array.isArray(texts)) return readOwnerContext(stored);
  const [prompt, ...rules] = stored.map((place) => texts[place]);
  return readOwnerContext({ prompt, rules });
}

export function readShares(text: string | null): Map<string, Fields> {
  const { [TEXTS]: texts, ...stored } = recordOf(parseJson(text));
  const entries = Object.entries(stored).filter((entry): entry is [string, Fields] => isRecord(entry[1]));
  for (const [, entry] of entries) if (entry.ownerCtx) entry.ownerCtx = contextOf(entry.ownerCtx, texts);
  return new Map(entries);
}

export function textOfShares(entries: ReadonlyMap<string, Fields>): string {
  const places = new Map<string, number>();
  function placeOf(text: string): number {
    const place = places.get(text) ?? places.size;
    places.set(text, place);
    return place;
  }
  const stored = [...entries].map(([key, entry]): [string, unknown] => {
    const { ownerCtx } = entry as Partial<ChatShareRecord>;
    return [key, ownerCtx ? { ...entry, ownerCtx: [ownerCtx.prompt, ...ownerCtx.rules].map(placeOf) } : entry];
  });
  if (places.size > 0) stored.push([TEXTS, [...places.keys()]]);
  return JSON.stringify(Object.fromEntries(stored));
}
