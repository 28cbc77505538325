// How page storage holds the shares. Every chat of a workspace comes with the same prompt and rules, so their texts stand
// there once, and each chat names their places.
import { type Fields, isRecord, parseJson, recordOf } from '../base/json.ts';
import { MiB } from '../base/sizes.ts';
import { readOwnerContext } from './chats/owner-context.ts';
import type { ChatShareRecord, OwnerContext } from './records.ts';

/**
 * The most that these texts may take. Everything else that the page stores needs the room, and anybody can send more of
 * them.
 */
const TEXTS_MAX = MiB;

/** The key of the texts. No chat has this id. */
const TEXTS = 'texts:';

/** Reads the prompt and the rules of a share. In older versions, each record holds its own texts. */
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
  let room = TEXTS_MAX;

  /** The places of these texts; nothing when there is no room. */
  function placesOf({ prompt, rules }: OwnerContext): number[] | undefined {
    const texts = [prompt, ...rules];
    const left = texts.reduce((sum, text) => sum - (places.has(text) ? 0 : text.length), room);
    if (left < 0) return undefined;
    room = left;
    for (const text of texts) if (!places.has(text)) places.set(text, places.size);
    return texts.map((text) => places.get(text) ?? 0);
  }

  const stored = [...entries].map(([key, entry]): [string, unknown] => {
    const { ownerCtx } = entry as Partial<ChatShareRecord>;
    if (!ownerCtx) return [key, entry];
    const texts = placesOf(ownerCtx);
    // Without its last stand, the chat is read anew after the next start, and the texts with it.
    return [key, { ...entry, ownerCtx: texts, ...(!texts && { settled: undefined }) }];
  });
  if (places.size > 0) stored.push([TEXTS, [...places.keys()]]);
  return JSON.stringify(Object.fromEntries(stored));
}
