// The messages of a chat that lives in page storage, like the manager's. It gets long, and each save would write megabytes.
// Then the messages that no turn changes any more lie under the chat's own key, and a save writes only what follows them.
import { isRecord, parseJson, recordOf, recordsOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { ChatMessage } from '../records.ts';
import { asSent, changesIn, type SentMessage } from './history-changes.ts';
import { storedOf } from './sent.ts';
import { setAside } from './stored-queues.ts';

/** How many characters go into one text without a delay that anyone notices. */
const SHORT = 200_000;

/** How many messages at a chat's end its turns may still change. */
const UNSETTLED = 40;

export const recentKey = (key: string) => `${key}:recent`;

/**
 * The messages behind the settled ones, which they fit only while those are `after` many. The two texts cannot change
 * at once, so while the settled ones are replaced this text holds one for each of the two states.
 */
interface Recent {
  after: number;
  messages: unknown;
}

const isRecent = (value: unknown): value is Recent => isRecord(value) && Array.isArray(value.messages);

function readTexts(storage: KeyValueStorage, key: string) {
  const whole = parseJson(storage.getItem(key) ?? '[]');
  const recent = parseJson(storage.getItem(recentKey(key)) ?? '[]');
  if (!Array.isArray(whole) || !Array.isArray(recent)) return undefined;
  const known = recordsOf(whole);
  const fitting = recent.filter(isRecent).find(({ after }) => after === known.length);
  return { messages: [...known, ...recordsOf(fitting?.messages)] as unknown as ChatMessage[], underKey: known.length };
}

/** Reads the messages of such a chat. Nothing when they cannot be read, which does not mean that there are none. */
export const readOwnHistory = (storage: KeyValueStorage, key: string) => readTexts(storage, key)?.messages;

const listText = (messages: readonly ChatMessage[]) => JSON.stringify(messages);

/** How many messages, from the first one on, no turn changes any more. */
const settledIn = ({ length }: readonly ChatMessage[]) => Math.max(0, length - UNSETTLED);

const recentText = (messages: readonly ChatMessage[], after: number) =>
  `{"after":${after},"messages":${listText(messages.slice(after))}}`;

/** A chat in two texts: the messages under its own key, and the text that goes with them. */
interface Split {
  settled: SentMessage[];
  recent: string;
}

/** Opens the messages of such a chat. `whenIdle`: runs the rare write that takes a long chat whole. */
export function openOwnHistory(storage: KeyValueStorage, key: string, whenIdle = (run: () => void) => run()) {
  const stored = readTexts(storage, key);
  if (!stored) for (const name of [key, recentKey(key)]) setAside(storage, name);

  /** The texts that page storage has to answer. */
  const texts = { whole: readStored(storage, key), recent: readStored(storage, recentKey(key)) };
  /** How the chat is divided; nothing while all of it is short enough for one text. */
  let split: Split | undefined;
  /** How many messages lie under the chat's own key. */
  let underKey = stored?.underKey ?? 0;
  let isDue = false;
  if (stored && texts.recent !== null) split = splitAt(stored.messages, underKey);

  /** Divides the messages behind the first `count`. `known`: the first ones, when they are as they were. */
  function splitAt(messages: readonly ChatMessage[], count: number, known: readonly SentMessage[] = []): Split {
    const settled = [...known.slice(0, count), ...messages.slice(known.length, count).map(asSent)];
    return { settled, recent: recentText(messages, count) };
  }

  function writeWhole(messages: readonly ChatMessage[], text = listText(messages)): boolean {
    if (!writeStored(storage, key, text)) return false;
    texts.whole = text;
    underKey = messages.length;
    return true;
  }

  function writeRecent(text: string): boolean {
    if (!writeStored(storage, recentKey(key), text)) return false;
    texts.recent = text;
    return true;
  }

  /** Puts all but the end of the chat under its own key, and what was there before is gone. */
  function settle(messages: readonly ChatMessage[], known?: readonly SentMessage[]): boolean {
    const wanted = settledIn(messages);
    // By their number alone the next ones are told from those before them.
    const next = splitAt(messages, wanted === underKey ? wanted - 1 : wanted, known);
    const { recent } = split ?? { recent: recentText([], underKey) };
    if (!writeRecent(`[${recent},${next.recent}]`) || !writeWhole(messages.slice(0, next.settled.length))) return false;
    split = next;
    writeRecent(`[${next.recent}]`);
    return true;
  }

  /** Stores a chat that got shorter in one write, which never grows: page storage may take nothing else. */
  function shorten(messages: readonly ChatMessage[]): boolean {
    // By their number alone these would pass for those that the other text goes with.
    const isMistakable = recordsOf(parseJson(texts.recent)).some(({ after }) => after === messages.length);
    if (isMistakable || !writeWhole(messages)) return false;
    split = undefined;
    if (writeStored(storage, recentKey(key), null)) texts.recent = null;
    return true;
  }

  function saveEnd(messages: readonly ChatMessage[], { settled }: Split): boolean {
    const [run = [0, 0]] = changesIn(messages.slice(0, settled.length), settled);
    if (!Array.isArray(run) || run[0] !== 0 || run[1] !== settled.length) return settle(messages);
    const recent = recentText(messages, settled.length);
    if (!writeRecent(`[${recent}]`)) return false;
    split = { settled, recent };
    if (isLong(messages)) settleSoon();
    return true;
  }

  /**
   * Whether settling would shorten what each save writes. The end alone may be long, and then nothing is gained by
   * writing all the rest for each message that leaves it.
   */
  const isLong = (messages: readonly ChatMessage[]) =>
    split !== undefined &&
    split.recent.length > SHORT &&
    listText(messages.slice(split.settled.length, settledIn(messages))).length > SHORT;

  function settleSoon(): void {
    if (isDue) return;
    isDue = true;
    whenIdle(() => {
      isDue = false;
      // By now the chat may have changes that nobody has saved yet.
      const saved = readBack();
      if (saved && isLong(saved)) settle(saved, split?.settled);
    });
  }

  function readBack(): ChatMessage[] | undefined {
    const isThere = readStored(storage, key) === texts.whole && readStored(storage, recentKey(key)) === texts.recent;
    if (!isThere) return undefined;
    const { settled, recent } = split ?? { settled: [], recent: `{"messages":${texts.whole ?? '[]'}}` };
    const last = recordsOf(recordOf(parseJson(recent)).messages) as unknown as ChatMessage[];
    return [...settled.map(({ message }) => message), ...last];
  }

  return {
    /** The messages as they were when this was opened. */
    stored: stored?.messages ?? [],

    /** Saves the messages. False when page storage refused, which then answers what it did before. */
    save(history: ChatMessage[]): boolean {
      const messages = storedOf(history);
      if (messages.length < underKey && shorten(messages)) return true;
      if (split) return saveEnd(messages, split);
      const text = listText(messages);
      return (text.length > SHORT && messages.length > UNSETTLED && settle(messages)) || writeWhole(messages, text);
    },

    /** Reads what the last save wrote. Nothing when page storage answers something else. */
    readBack,

    length: () => (texts.whole?.length ?? 0) + (texts.recent?.length ?? 0),
  };
}
