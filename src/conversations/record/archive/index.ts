// A chat in page storage that has grown long gives its oldest part to the chats of the history. Otherwise page storage
// would be full one day, and no chat could store a message any more.
import { attemptAsync } from '../../../base/answer.ts';
import { type Clock, pause } from '../../../base/clock.ts';
import type { ChatMessage, Conversation } from '../../records.ts';
import { waits } from '../../waits.ts';
import { storedOf } from '../sent.ts';
import { neededIn } from './needed.ts';
import { heldIn, idOfPart, oldestPart, type Room, textLength, titleOfPart } from './part.ts';

export type { Room };

/** What the history knows of such a part. */
export type StoredPart = Required<Pick<Conversation, 'id' | 'title' | 'updatedAt' | 'messages'>>;

export interface ArchivePorts {
  clock: Clock;
  /** Whether the store can take a part. False while the chats' file takes nothing, or the index has not come. */
  isStoreWell(): boolean;
  isListed(id: string): boolean;
  /** Stores a part. Whether that has worked is asked of the disk. */
  store(part: StoredPart): Promise<unknown>;
  /** Reads a part from the disk. */
  readBack(id: string): Promise<readonly ChatMessage[] | undefined>;
}

export interface LongChat {
  /** The chat's name in the history. */
  title: string;
  room: Room;
  /** The live list of its messages, which is changed in place. */
  history: ChatMessage[];
  /** How much page storage holds of it, in characters. */
  storedLength(): number;
  /**
   * Whether it may be shortened: no turn and no save needs the list as it is, and nobody reads the part that would go.
   */
  isAtRest(): boolean;
  /** The ids of cards that are not done, and the keys of their lines. Nothing while there is no board. */
  cardNames(): Iterable<string> | undefined;
  /** Shows the chat without the messages that the history has lost, and with `notice` at its beginning. */
  redraw(lost: ChatMessage[], notice: ChatMessage): void;
  /** Saves the chat. False when page storage refused. */
  save(): boolean | Promise<boolean>;
}

/**
 * Tells in the chat where its earlier messages are. Its agent reads it too, and can look there. The id makes each later
 * part another one.
 */
const noticeOf = (id: string, title: string): ChatMessage => ({
  role: 'assistant',
  content: `Lo anterior de este chat está en el historial de chats: «${title}».`,
  _aviso: true,
  _qid: id,
});

const newestTimeOf = (messages: readonly ChatMessage[], otherwise: number) =>
  messages.findLast(({ ts }) => ts)?.ts ?? otherwise;

export function createArchive(ports: ArchivePorts, chat: LongChat) {
  const { clock } = ports;
  const { history, room } = chat;

  /** Whether page storage still holds what has left the chat. Then its length says nothing of the chat's. */
  let isUnsaved = false;

  const isReady = () => ports.isStoreWell() && chat.isAtRest();

  /** Stores the oldest part, and answers it as the disk holds it, also when an earlier page has stored it. */
  async function storePart(id: string, messages: ChatMessage[], length: number) {
    const known = ports.isListed(id) ? await ports.readBack(id) : undefined;
    if (known?.length) return known;
    const part = oldestPart(messages, room, length, neededIn(messages, chat.cardNames()));
    if (part.length === 0) return undefined;
    const title = titleOfPart(chat.title, part);
    await ports.store({ id, title, updatedAt: newestTimeOf(part, clock.now()), messages: part });
    return ports.readBack(id);
  }

  /** Takes a stored part out of the chat. False when the chat holds nothing of it. */
  function cut(id: string, stored: readonly ChatMessage[]): boolean {
    const isNeeded = neededIn(history, chat.cardNames());
    const leaving = new Set([...heldIn(stored, history)].filter((message) => !isNeeded(message)));
    if (leaving.size === 0) return false;
    const end = history.findLastIndex((message) => leaving.has(message));
    const isLost = (message: ChatMessage, at: number) => leaving.has(message) || (message._system && at < end);
    const lost = history.filter(isLost);
    const notice = noticeOf(id, titleOfPart(chat.title, stored));
    history.splice(0, history.length, notice, ...history.filter((message, at) => !isLost(message, at)));
    chat.redraw(lost, notice);
    return true;
  }

  /** Moves the oldest part to the history, and answers how many characters have left. */
  async function moveOldest(length: number): Promise<number> {
    const messages = storedOf(history);
    const id = idOfPart(messages);
    const stored = await storePart(id, messages, length);
    const size = textLength(stored ?? []);
    // Each of these steps takes about a frame.
    await pause(clock, 0);
    return stored?.length && isReady() && cut(id, stored) ? size : 0;
  }

  /**
   * Shortens the chat, part by part. Page storage is written once, at the end: until then it holds all of them, and the
   * next page finds out which are stored. False when nothing could leave, so that it is no use to try again soon.
   */
  async function shorten(): Promise<boolean> {
    if (isUnsaved) isUnsaved = !(await chat.save());
    if (isUnsaved) return false;
    let length = chat.storedLength();
    const isLong = () => length >= room.kept + room.part;
    let [gone, isStuck] = [0, false];
    while (isLong() && isReady() && !isStuck) {
      const size = (await attemptAsync(() => moveOldest(length))) ?? 0;
      isStuck = size === 0;
      gone += size;
      length -= size;
      await pause(clock, waits.betweenParts);
    }
    if (gone > 0) isUnsaved = !(await chat.save());
    return !isStuck;
  }

  function lookAfter(wait: number): void {
    clock.after(wait, async () => {
      const isDone = await shorten();
      lookAfter(isDone ? waits.longChat : Math.min(2 * wait, waits.longChatAtMost));
    });
  }

  return { shorten, start: () => lookAfter(waits.longChat) };
}
