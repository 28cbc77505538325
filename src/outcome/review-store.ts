// Which done lines the user has accepted, and how each chat's newest line stands.
// A line's key is its chat's key, "|" and a part of its own; in old data that part, or the whole key, is the line's text.

import type { Clock } from '../base/clock.ts';
import { DAY } from '../base/durations.ts';
import { randomBase36 } from '../base/ids.ts';
import { parseJson, parseJsonList, recordOf, textOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { ChatMessage } from '../conversations/records.ts';

/** A workspace counts as idle only when its newest chat activity is older than this. */
export const DONE_LINE_TTL = DAY;

const REVIEWED_KEY = 'reviewedLines';
const REVIEWED_STORED_MAX = 20_000;

/** The chat's part of a line's key. Empty for a key that names no chat. */
export const chatOfKey = (key: string) => key.slice(0, Math.max(key.indexOf('|'), 0));

interface Outside {
  readonly storage: KeyValueStorage;
  readonly clock: Clock;
}

/** One value for each chat, kept as a JSON object. Every save of a chat comes here, so only a change is written. */
function perChat<Value>(outside: Outside, storageKey: string, type: 'boolean' | 'number' | 'string') {
  const values = new Map<string, Value>();
  return {
    values: values as ReadonlyMap<string, Value>,
    load(): void {
      values.clear();
      for (const [chat, value] of Object.entries(recordOf(parseJson(readStored(outside.storage, storageKey))))) {
        if (typeof value === type) values.set(chat, value as Value);
      }
    },
    /** Notes a chat's value. Undefined removes it. */
    set(chat: string, value: Value | undefined): void {
      if (!chat || values.get(chat) === value) return;
      if (value === undefined) values.delete(chat);
      else values.set(chat, value);
      writeStored(outside.storage, storageKey, JSON.stringify(Object.fromEntries(values)));
    },
  };
}

/** Keeps what the user has accepted. Touches nothing of `outside` before `loadReviews`. */
export function createReviewStore(outside: Outside) {
  const reviewed = new Set<string>();
  const confirmed = perChat<boolean>(outside, 'convConfirm', 'boolean');
  const confirmedAt = perChat<number>(outside, 'convConfirmAt', 'number');
  const newest = perChat<string>(outside, 'convLastRk', 'string');
  const AUTOVERDE = new Map<string, number>();
  let minted = 0;

  function loadReviews(): void {
    reviewed.clear();
    for (const key of parseJsonList(readStored(outside.storage, REVIEWED_KEY)) ?? []) {
      if (typeof key === 'string') reviewed.add(key);
    }
    for (const table of [confirmed, confirmedAt, newest]) table.load();
  }

  function nuevaClaveLinea(chatKey: string): string {
    minted++;
    return `${chatKey}|${outside.clock.now().toString(36)}-${minted.toString(36)}-${randomBase36(4)}`;
  }

  const isReviewed = (key: string | null | undefined) => reviewed.has(textOf(key).trim());

  function setReviewed(keys: Iterable<string>, state: boolean): void {
    const before = reviewed.size;
    for (const key of keys) {
      if (state) reviewed.add(key.trim());
      else reviewed.delete(key.trim());
    }
    if (reviewed.size === before) return;
    writeStored(outside.storage, REVIEWED_KEY, JSON.stringify([...reviewed].slice(-REVIEWED_STORED_MAX)));
  }

  function setConvConfirmed(chatKey: string, state: boolean): void {
    confirmed.set(chatKey, state);
    confirmedAt.set(chatKey, state ? (confirmedAt.values.get(chatKey) ?? outside.clock.now()) : undefined);
  }

  function setConvLastRk(chatKey: string, rk: string): void {
    if (textOf(rk)) newest.set(chatKey, rk);
  }

  /** Forgets the lines of a chat whose last reply has none. The lines themselves keep their colours. */
  function forgetChatLines(chatKey: string): void {
    for (const table of [confirmed, confirmedAt, newest]) table.set(chatKey, undefined);
  }

  /** Gives the lines of a chat's copy keys of their own, in place, with the colours that they have in the source. */
  function carryDoneLines(copy: ChatMessage[], from: { id: string; lastSummary?: string }, toId: string): void {
    if (!from.id || !toId) return;
    const prefix = `${from.id}|`;
    const green: string[] = [];
    function carry(key: string): string {
      const carried = `${toId}|${key.slice(prefix.length)}`;
      if (isReviewed(key)) green.push(carried);
      return carried;
    }

    let newestKey = '';
    for (const message of copy) {
      const key = textOf(message.appRk);
      if (key.startsWith(prefix)) message.appRk = carry(key);
      newestKey = textOf(message.appRk) || newestKey;
    }
    if (textOf(from.lastSummary)) carry(prefix + from.lastSummary);
    setReviewed(green, true);
    setConvLastRk(toId, newestKey);
    const state = confirmed.values.get(from.id) ?? (newestKey ? isReviewed(newestKey) : undefined);
    if (state !== undefined) setConvConfirmed(toId, state);
  }

  return {
    REVIEWED: reviewed as ReadonlySet<string>,
    /** Whether the chat's newest line is green; no entry when that was never recorded. */
    CONVCONFIRM: confirmed.values,
    /** Since when it is green. */
    CONVCONFIRMAT: confirmedAt.values,
    /** The key of the chat's newest line that is stored on a reply. */
    CONVLASTRK: newest.values,
    loadReviews,
    nuevaClaveLinea,
    isReviewed,
    setReviewed,
    setConvConfirmed,
    setConvLastRk,
    forgetChatLines,
    carryDoneLines,
    isNewestLine: (key: string) => chatOfKey(key) !== '' && newest.values.get(chatOfKey(key)) === key,
    countAcceptance(chatKey: string): void {
      if (chatKey) AUTOVERDE.set(chatKey, (AUTOVERDE.get(chatKey) ?? 0) + 1);
    },
    /** The automatic acceptances of the key's chat so far. A gesture that spans one must not undo it. */
    autoVerdeDe: (key: string) => AUTOVERDE.get(chatOfKey(key)) ?? 0,
  };
}
