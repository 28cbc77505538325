// Which messages leave a chat that has grown long, and how they are known again.
import { sha256OfText } from '../../../base/sha256.ts';
import { identityOf } from '../../histories.ts';
import type { ChatMessage } from '../../records.ts';

/** How long a chat may get, in characters, as they are stored. */
export interface Room {
  /** How much of the newest messages stays: an agent reads far less than that. */
  kept: number;
  /** About how much leaves at a time. */
  part: number;
}

const ID_LENGTH = 16;
/** How many messages tell one part from any other. */
const TELLING = 20;
const DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', year: 'numeric' };

export const textLength = (messages: readonly ChatMessage[]) => JSON.stringify(messages).length;

/**
 * Divides a chat into stretches: each goes from a task of the user to the next one that follows an answer, with all
 * that was said and done in between.
 */
function* stretchesOf(messages: readonly ChatMessage[]): Generator<ChatMessage[]> {
  let start = 0;
  for (let at = 1; at <= messages.length; at++) {
    const { role, _hidden, _verifier } = messages[at] ?? {};
    const isTask = role === 'user' && !_hidden && !_verifier && messages[at - 1]?.role === 'assistant';
    if (!isTask && at < messages.length) continue;
    yield messages.slice(start, at);
    start = at;
  }
}

/** The oldest messages that can leave; none when they are too little. `length`: of all messages. */
export function oldestPart(
  messages: readonly ChatMessage[],
  { kept, part }: Room,
  length: number,
  isNeeded: (message: ChatMessage) => boolean,
): ChatMessage[] {
  const leaving: ChatMessage[] = [];
  let [left, gone] = [length, 0];
  for (const stretch of stretchesOf(messages)) {
    const size = textLength(stretch);
    left -= size;
    if (left < kept || gone >= part) break;
    if (stretch.some(isNeeded)) continue;
    leaving.push(...stretch);
    gone += size;
  }
  // Open tasks may fill the chat. Their gaps would make a lot of tiny chats.
  return gone < part / 2 ? [] : leaving;
}

/** The id of a part. It is the same after a restart, whatever was said or done at the chat's end meanwhile. */
export function idOfPart(messages: readonly ChatMessage[]): string {
  const telling = messages.slice(0, TELLING).map((message) => message.ts ?? message._qid ?? identityOf(message));
  return `ca${sha256OfText(JSON.stringify(telling)).slice(0, ID_LENGTH)}`;
}

/** The title of a part: whose chat it was, and of which days. */
export function titleOfPart(chat: string, messages: readonly ChatMessage[]): string {
  const times = messages.flatMap(({ ts }) => (Number.isFinite(ts) ? (ts as number) : []));
  if (times.length === 0) return `${chat} (anterior)`;
  const [first, last] = times.reduce(([from, to], ts) => [Math.min(from, ts), Math.max(to, ts)], [
    times[0],
    times[0],
  ] as [number, number]);
  return `${chat}, ${new Intl.DateTimeFormat('es', DAY).formatRange(first, last)}`;
}

/** The messages of the chat that its stored part holds, each once. */
export function heldIn(stored: readonly ChatMessage[], history: readonly ChatMessage[]): Set<ChatMessage> {
  const left = new Map<string, number>();
  for (const identity of stored.map(identityOf)) left.set(identity, (left.get(identity) ?? 0) + 1);
  const held = new Set<ChatMessage>();
  for (const message of history) {
    if (left.size === 0) break;
    const identity = identityOf(message);
    const count = left.get(identity);
    if (!count || message._system) continue;
    held.add(message);
    if (count > 1) left.set(identity, count - 1);
    else left.delete(identity);
  }
  return held;
}
