// Reads a stored list of chats from its bytes, chat by chat and a huge chat message by message: no text of the whole
// is ever made, other work goes on in between, and what is damaged costs only itself.
import { attempt } from '../../base/answer.ts';
import { isRecord } from '../../base/json.ts';
import type { Pause } from '../../base/main/pace.ts';
import { MiB } from '../../base/sizes.ts';
import { isChat } from '../merge.ts';

const QUOTE = 0x22;
const COMMA = 0x2c;
const OPEN_LIST = 0x5b;
const BACKSLASH = 0x5c;
const CLOSE_LIST = 0x5d;
const OPEN_RECORD = 0x7b;
const CLOSE_RECORD = 0x7d;
const BLANK = 0x20;

/** How chats, histories and messages begin. No text of the user holds these: there, quotes have a backslash. */
const CHAT = Buffer.from('{"id":"');
const MESSAGES = Buffer.from('"messages":[');
const MESSAGE = Buffer.from('{"role":"');

const PARSED_AT_ONCE = MiB;

interface Span {
  start: number;
  end: number;
}

export interface StoredItem extends Span {
  value: unknown;
}

export interface StoredList {
  items: StoredItem[];
  /** The bytes are not one sound list. */
  isDamaged: boolean;
  /** Something of a chat could not be read, or chats may be missing. */
  isPartial: boolean;
}

export interface Reading {
  pause: Pause;
  parse(text: string): unknown;
  /** Answers the value that these very bytes are known to hold. */
  recall?(bytes: Buffer): unknown;
}

function skipBlanks(bytes: Buffer, at: number): number {
  let next = at;
  while (next < bytes.length && (bytes[next] ?? 0) <= BLANK && bytes[next] !== 0) next++;
  return next;
}

/** Where the value that begins at `start` ends; -1 when it does not before `limit`. A byte loop: it meets every byte. */
function endOfValue(bytes: Buffer, start: number, limit: number): number {
  let depth = 0;
  let quoted = false;
  for (let at = start; at < limit; at++) {
    const byte = bytes[at];
    if (quoted) {
      if (byte === BACKSLASH) at++;
      else if (byte === QUOTE) quoted = false;
    } else if (byte === QUOTE) quoted = true;
    else if (byte === OPEN_RECORD || byte === OPEN_LIST) depth++;
    else if (byte === CLOSE_RECORD || byte === CLOSE_LIST) {
      if (depth === 0) return at;
      if (--depth === 0) return at + 1;
    } else if (byte === COMMA && depth === 0) return at;
  }
  return -1;
}

function indexOf(bytes: Buffer, sign: Buffer, from: number, limit: number): number {
  const at = bytes.indexOf(sign, from);
  return at < 0 || at >= limit ? limit : at;
}

/** Where the next chat begins: the next record with a history. Cards and files that a message carries have ids too. */
function nextChat(bytes: Buffer, from: number): number {
  let history = bytes.indexOf(MESSAGES, from);
  let at = bytes.indexOf(CHAT, from);
  while (at >= 0 && history >= 0) {
    const end = endOfValue(bytes, at, bytes.length);
    if (history < at) history = bytes.indexOf(MESSAGES, at);
    if (history >= 0 && (end < 0 || history < end)) return at;
    at = end < 0 ? -1 : bytes.indexOf(CHAT, end);
  }
  return bytes.length;
}

interface Elements {
  items: StoredItem[];
  /** The place behind the end of the list; -1 for one that was cut. */
  end: number;
  isDamaged: boolean;
}

/**
 * Reads the elements from `from` on, which is behind the opening bracket. `next` finds where to go on behind a damage.
 */
async function readElements(
  bytes: Buffer,
  from: number,
  limit: number,
  read: (span: Span, isWhole: boolean) => Promise<unknown>,
  next: (from: number) => number,
): Promise<Elements> {
  const items: StoredItem[] = [];
  let isDamaged = false;
  let at = skipBlanks(bytes, from);
  while (at < limit && bytes[at] !== CLOSE_LIST) {
    const end = endOfValue(bytes, at, limit);
    const behind = end < 0 ? limit : skipBlanks(bytes, end);
    const isWhole = end > at && (bytes[behind] === COMMA || bytes[behind] === CLOSE_LIST);
    let value = isWhole ? await read({ start: at, end }, true) : undefined;
    if (value !== undefined) {
      items.push({ start: at, end, value });
      at = bytes[behind] === COMMA ? skipBlanks(bytes, behind + 1) : behind;
      continue;
    }
    isDamaged = true;
    const resumed = Math.min(next(at + 1), limit);
    value = await read({ start: at, end: resumed }, false);
    if (value !== undefined) items.push({ start: at, end: resumed, value });
    at = resumed;
  }
  return { items, end: at < limit ? at + 1 : -1, isDamaged };
}

export async function readStoredList(bytes: Buffer, { pause, parse, recall }: Reading): Promise<StoredList> {
  const textOf = ({ start, end }: Span) => bytes.toString('utf8', start, end);
  const parsed = (text: string) => attempt(() => parse(text));

  async function readMessage(span: Span, isWhole: boolean): Promise<unknown> {
    await pause();
    return isWhole ? parsed(textOf(span)) : undefined;
  }

  /** Reads a chat message by message. A damaged one keeps those that can be read. */
  async function readByMessage({ start, end }: Span, isWhole: boolean): Promise<unknown> {
    const opening = indexOf(bytes, MESSAGES, start, end) + MESSAGES.length;
    if (opening > end) return undefined;
    const nextMessage = (from: number) => indexOf(bytes, MESSAGE, from, end);
    const history = await readElements(bytes, opening, end, readMessage, nextMessage);
    if (isWhole && (history.isDamaged || history.end < 0)) return undefined;
    const rest = isWhole ? textOf({ start: history.end, end }) : '}';
    const chat = parsed(`${textOf({ start, end: opening })}]${rest}`);
    if (!isRecord(chat)) return undefined;
    chat.messages = history.items.map(({ value }) => value);
    return chat;
  }

  async function readChat(span: Span, isWhole: boolean): Promise<unknown> {
    await pause();
    if (!isWhole) return readByMessage(span, false);
    const known = recall?.(bytes.subarray(span.start, span.end));
    if (known !== undefined) return known;
    if (span.end - span.start <= PARSED_AT_ONCE) return parsed(textOf(span));
    return (await readByMessage(span, true)) ?? parsed(textOf(span));
  }

  const start = skipBlanks(bytes, 0);
  const isList = bytes[start] === OPEN_LIST;
  const findChat = (from: number) => nextChat(bytes, from);
  const first = isList ? start + 1 : findChat(0);
  const { items, end, isDamaged } = await readElements(bytes, first, bytes.length, readChat, findChat);
  const isPartial = !isList || isDamaged || end < 0;
  const list: StoredList = { items, isPartial, isDamaged: isPartial };

  // A shorter list written over a longer one leaves the end of that one behind itself.
  for (let at = end < 0 ? bytes.length : skipBlanks(bytes, end); at < bytes.length; ) {
    list.isDamaged = true;
    const left = await readElements(bytes, findChat(at), bytes.length, readChat, findChat);
    list.items.push(...left.items.filter(({ value }) => isChat(value)));
    at = left.end < 0 ? bytes.length : left.end;
  }
  return list;
}
