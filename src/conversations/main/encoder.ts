// The file's bytes are kept between writes, chat by chat and in runs of messages. A save brings a new list of messages,
// but comparing the old ones costs far less than serializing them, so only the end is encoded anew.

import { attempt } from '../../base/answer.ts';
import type { Pause } from '../../base/main/pace.ts';
import { KiB } from '../../base/sizes.ts';
import { copyOfData, serializeAlike } from '../record/plain-data.ts';
import type { ChatMessage, Conversation } from '../records.ts';
import type { ChatEdit } from './ports.ts';

const RUN_LENGTH = 128 * KiB;
const FILTERED_AT_ONCE = 2_000;

const OPEN = Buffer.from('[');
const COMMA = Buffer.from(',');
const CLOSE = Buffer.from(']');

interface Run {
  messages: ChatMessage[];
  /** Their text, with the comma that joins it to the run before. */
  bytes: Buffer;
}

interface Encoded {
  chat: Conversation;
  /** The filter that has seen the chat. */
  filter?: ChatEdit;
  /** The full runs, by the place of their first message. */
  runs: Map<number, Run>;
  pieces?: Buffer[];
}

/** A list in its compact JSON text, in pieces. */
export interface EncodedList {
  pieces: Buffer[];
  bytesOf: Map<string, Buffer[]>;
}

function reuseRun(old: Run | undefined, all: ChatMessage[], start: number): Run | undefined {
  if (!old) return undefined;
  const messages = all.slice(start, start + old.messages.length);
  return serializeAlike(old.messages, messages) ? { messages, bytes: old.bytes } : undefined;
}

function encodeRun(all: ChatMessage[], start: number): Run {
  const texts = start > 0 ? [''] : [];
  let end = start;
  for (let length = 0; end < all.length && length < RUN_LENGTH; end++) {
    const text = JSON.stringify(all[end] ?? null);
    texts.push(text);
    length += text.length;
  }
  return { messages: all.slice(start, end), bytes: Buffer.from(texts.join(',')) };
}

/** The chat's text before its first message and after its last. */
function frameOf(chat: Conversation): [Buffer, Buffer] {
  const fields = Object.entries(chat);
  const at = fields.findIndex(([key]) => key === 'messages');
  const textOf = (part: typeof fields) => JSON.stringify(Object.fromEntries(part)).slice(1, -1);
  const before = textOf(fields.slice(0, at));
  const after = textOf(fields.slice(at + 1));
  return [Buffer.from(`{${before && `${before},`}"messages":[`), Buffer.from(`]${after && `,${after}`}}`)];
}

/** Changes the chat and these of its messages. They become others, because the lists of a page share the old ones. */
function editPart(chat: Conversation, from: number, to: number, change: ChatEdit): number {
  const { messages } = chat;
  if (!Array.isArray(messages)) return change(chat);
  const part = { ...chat, messages: copyOfData(messages.slice(from, to)) };
  let changes: number | undefined;
  try {
    changes = change(part);
    return changes;
  } finally {
    if (changes !== 0) {
      for (const [at, message] of part.messages.entries()) messages[from + at] = message;
      Object.assign(chat, part, { messages });
    }
  }
}

/** Shows the filter a chat from the message at `start` on, some at a time. True when it changed anything, or may have. */
async function filterFrom(chat: Conversation, start: number, filter: ChatEdit, pause: Pause): Promise<boolean> {
  const count = Array.isArray(chat.messages) ? chat.messages.length : 0;
  let changed = false;
  let from = start;
  do {
    const to = from + FILTERED_AT_ONCE;
    if (attempt(() => editPart(chat, from, to, filter)) !== 0) changed = true;
    from = to;
    await pause();
  } while (from < count);
  return changed;
}

/**
 * Encodes a chat, and reuses what the older copy has in common with it. `unseen` is the filter, when it has seen only
 * that copy. It is spared what is still the same.
 */
async function encodeChat(
  { chat, runs }: Encoded,
  old: Encoded | undefined,
  unseen: ChatEdit | undefined,
  pause: Pause,
) {
  const { messages } = chat;
  if (!Array.isArray(messages)) return [Buffer.from(JSON.stringify(chat))];
  const pieces: Buffer[] = [];
  let [oldRuns, filter] = [old?.runs, unseen];
  for (let start = 0; start < messages.length; ) {
    let run = reuseRun(oldRuns?.get(start), messages, start);
    if (!run && filter) {
      if (await filterFrom(chat, start, filter, pause)) oldRuns = undefined;
      filter = undefined;
    }
    run ??= encodeRun(messages, start);
    pieces.push(run.bytes);
    // The last run is left open, or a growing chat would end up with a run for every message.
    if (start + run.messages.length < messages.length) runs.set(start, run);
    start += run.messages.length;
    await pause();
  }
  if (filter) await filterFrom(chat, messages.length, filter, pause);
  const [head, tail] = frameOf(chat);
  return [head, ...pieces, tail];
}

export function listPieces(elements: Buffer[][]): Buffer[] {
  return [OPEN, ...elements.flatMap((pieces, at) => (at > 0 ? [COMMA, ...pieces] : pieces)), CLOSE];
}

export function createEncoder() {
  const byId = new Map<string, Encoded>();

  /** Changes a chat in place, and drops its bytes. Every such change but the filter's goes through here. */
  function edit(chat: Conversation, change: ChatEdit): number {
    let changes: number | undefined;
    try {
      changes = editPart(chat, 0, Infinity, change);
      return changes;
    } finally {
      if (changes !== 0) byId.delete(chat.id);
    }
  }

  async function piecesOf(chat: Conversation, filter: ChatEdit | undefined, pause: Pause): Promise<Buffer[]> {
    const seen = byId.get(chat.id);
    const sawItsMessages = seen?.filter === filter && Array.isArray(chat.messages);
    const isNew = seen?.chat !== chat || seen.filter !== filter;
    if (filter && isNew && !sawItsMessages && (await filterFrom(chat, 0, filter, pause))) byId.delete(chat.id);
    const old = byId.get(chat.id);
    if (old?.chat === chat && old.pieces) {
      old.filter = filter;
      return old.pieces;
    }
    // Entered before the work, so that an edit in one of its pauses throws it out again.
    const encoded: Encoded = { chat, filter, runs: new Map() };
    byId.set(chat.id, encoded);
    encoded.pieces = await encodeChat(encoded, old, sawItsMessages ? filter : undefined, pause);
    return encoded.pieces;
  }

  /** Encodes the chats, then the strays. One call at a time. */
  async function encode(
    chats: Conversation[],
    strays: unknown[],
    filter: ChatEdit | undefined,
    pause: Pause,
  ): Promise<EncodedList> {
    const ids = new Set(chats.map(({ id }) => id));
    for (const id of byId.keys()) if (!ids.has(id)) byId.delete(id);
    const bytesOf = new Map<string, Buffer[]>();
    for (const chat of chats) {
      bytesOf.set(chat.id, await piecesOf(chat, filter, pause));
      await pause();
    }
    const others = strays.map((stray) => [Buffer.from(JSON.stringify(stray))]);
    return { pieces: listPieces([...bytesOf.values(), ...others]), bytesOf };
  }

  return { edit, encode, clear: () => byId.clear() };
}

export type Encoder = ReturnType<typeof createEncoder>;
