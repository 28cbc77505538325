// A list of messages, told by what has changed since another one. Messages change in place all over the application,
// so their content alone says what is new.
import type { Fields } from '../../base/json.ts';
import type { ChatMessage, HistoryChanges } from '../records.ts';
import { copyOfData, serializeAlike } from './plain-data.ts';

/** The answer to changes since a list that the store does not know. Nothing has happened then. */
export const UNKNOWN_HISTORY = 'unknown_history';

/** Some messages that stand in the older list just so. */
type Run = [first: number, count: number];

/** A message as it was sent, in a copy. Its fields are at hand, because every save compares all of them. */
export interface SentMessage {
  message: ChatMessage;
  keys: string[];
  values: unknown[];
}

export type SentParts = (SentMessage | Run)[];

/** How many messages can be taken out in one place without the rest being sent again. */
const LONGEST_GAP = 200;

/** How many looks may go into finding such places, or a chat in which all has changed would take a second. */
const MOST_LOOKS = 50_000;

export function asSent(message: ChatMessage): SentMessage {
  const copy = copyOfData(message);
  // A file that was edited by hand may hold anything.
  const fields = Object(copy);
  return { message: copy, keys: Object.keys(fields), values: Object.values(fields) };
}

/**
 * Whether a message is as it was sent. It makes nothing and calls nothing for a field that is the same: at Enter, a
 * long chat has to pass here in an instant, and the first time before the engine has compiled this.
 */
function isStill({ keys, values }: SentMessage, message: ChatMessage): boolean {
  let at = 0;
  for (const key in message) {
    if (key !== keys[at]) return false;
    const value = (message as unknown as Fields)[key];
    if (value !== values[at] && !serializeAlike(value, values[at])) return false;
    at++;
  }
  return at === keys.length;
}

/**
 * Finds what has changed since `known` was sent. It makes no list of all messages, which would take longer than this.
 */
export function changesIn(messages: readonly ChatMessage[], known: readonly SentMessage[]): SentParts {
  const parts: SentParts = [];
  let run: Run | undefined;
  let next = 0;
  let missed = 0;
  let looks = MOST_LOOKS;

  function placeOf(message: ChatMessage): number {
    // One that has changed keeps its place, most often.
    const expected = known[next + missed];
    if (expected && isStill(expected, message)) return next + missed;
    const end = Math.min(next + Math.min(LONGEST_GAP, Math.max(looks, 1)), known.length);
    for (let at = next; at < end; at++, looks--) if (isStill(known[at] as SentMessage, message)) return at;
    return -1;
  }

  for (const message of messages) {
    const at = placeOf(message);
    if (at < 0) {
      parts.push(asSent(message));
      run = undefined;
      missed++;
      continue;
    }
    if (run && at === next) {
      run[1]++;
    } else {
      run = [at, 1];
      parts.push(run);
    }
    next = at + 1;
    missed = 0;
  }
  return parts;
}

export const toldParts = (parts: SentParts): HistoryChanges['parts'] =>
  parts.map((part) => (Array.isArray(part) ? part : part.message));

/** Puts the whole new list together. What has not changed are the very same objects. */
export function joinParts<Item extends object>(list: readonly Item[], parts: readonly (Item | Run)[]): Item[] {
  const length = parts.reduce((sum, part) => sum + (Array.isArray(part) ? part[1] : 1), 0);
  // Made in its full length at once: a long list that grows takes more time than all the rest.
  const joined = new Array<Item>(length);
  let end = 0;
  for (const part of parts) {
    if (!Array.isArray(part)) joined[end++] = part as Item;
    else for (let at = part[0]; at < part[0] + part[1]; at++) joined[end++] = list[at] as Item;
  }
  return joined;
}
