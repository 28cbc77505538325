// Two histories of one chat, from two writers. Review marks, husks of purged cards and repairs change stored messages,
// so a message is told by who said what when, never by its bytes.
import { isRecord, textOf } from '../base/json.ts';
import { _esAviso } from './message-kinds.ts';
import type { ChatMessage } from './records.ts';
import { sameValue } from './same-value.ts';

type History = readonly ChatMessage[];

export interface JoinedHistory {
  messages: ChatMessage[];
  /** The side that gave way with words that the other lacks, and the first of them. */
  lost?: { side: 'ours' | 'theirs'; from: ChatMessage };
}

const wordsOf = ({ text, content }: ChatMessage) => textOf(text) || textOf(content);

/** What tells a message from any other. The file may have been edited by hand, so a message can be anything. */
export function identityOf(message: ChatMessage): string {
  if (!isRecord(message)) return JSON.stringify(message) ?? '';
  return JSON.stringify([message.role, message.ts ?? null, wordsOf(message)]);
}

/**
 * All by which a message may be known. One of a shared chat has an id too, which it may have got later, and each writer
 * its own time of arrival.
 */
const identitiesOf = (message: ChatMessage) =>
  isRecord(message) && message._mid ? [`${message._mid}`, identityOf(message)] : [identityOf(message)];

function isSame(one: ChatMessage, other: ChatMessage): boolean {
  if (one === other) return true;
  if (!isRecord(one) || !isRecord(other)) return sameValue(one, other);
  if (one._mid && one._mid === other._mid) return true;
  return one.role === other.role && one.ts === other.ts && wordsOf(one) === wordsOf(other);
}

/** The time of the newest message; 0 when none has one, as in an imported chat. */
export function newestTime(messages: History | undefined): number {
  let newest = 0;
  for (const message of Array.isArray(messages) ? messages : []) {
    if (Number.isFinite(message?.ts)) newest = Math.max(newest, message.ts);
  }
  return newest;
}

/** Whether a message was reworded since: then it still stands where it did, with its time. */
function isReworded(one: ChatMessage, other: ChatMessage, before: ChatMessage | undefined): boolean {
  return Boolean(one?.ts && before) && [other, before].every((same) => same?.ts === one.ts && same?.role === one.role);
}

function sharedStart(ours: History, theirs: History, base: History): number {
  const shortest = Math.min(ours.length, theirs.length);
  for (let at = 0; at < shortest; at++) {
    const [one, other] = [ours[at], theirs[at]] as [ChatMessage, ChatMessage];
    if (!isSame(one, other) && !isReworded(one, other, base[at])) return at;
  }
  return shortest;
}

/**
 * Whether a message is a word that must not get lost. A note of the application is none, to the user or to the agent
 * alone. A task is one of the user's, also when hidden.
 */
const isWord = (message: ChatMessage) =>
  isRecord(message) && !_esAviso(message) && Boolean(!message._hidden || message._taskExecution);

/** The first message with something to lose that the other history lacks. */
function firstLacking(other: History, messages: History): ChatMessage | undefined {
  if (messages.length === 0) return undefined;
  const left = new Map<string, number>();
  for (const identity of other.flatMap(identitiesOf)) left.set(identity, (left.get(identity) ?? 0) + 1);
  return messages.find((message) => {
    if (!isWord(message)) return false;
    const found = identitiesOf(message).find((identity) => left.get(identity));
    if (found) left.set(found, (left.get(found) ?? 0) - 1);
    return !found;
  });
}

export function holdsAllOf(messages: History, others: History): boolean {
  const start = sharedStart(messages, others, []);
  return !firstLacking(messages.slice(start), others.slice(start));
}

/** Decides between two values of one time, with the same answer on both sides, whichever is "ours" there. */
export function isLaterText(one: unknown, other: unknown): boolean {
  return (JSON.stringify(one) ?? '') > (JSON.stringify(other) ?? '');
}

function isNewer(one: History, other: History): boolean {
  const difference = newestTime(one) - newestTime(other) || one.length - other.length;
  return difference !== 0 ? difference > 0 : isLaterText(one, other);
}

/** Joins two versions of a shared message. What only one side has changed since `base` stays changed. */
function joinMessage(mine: ChatMessage, other: ChatMessage, before: ChatMessage | undefined): ChatMessage {
  if (mine === other || sameValue(mine, other)) return other;
  if (before !== undefined && sameValue(mine, before)) return other;
  if (before !== undefined && sameValue(other, before)) return mine;
  return isLaterText(mine, other) ? mine : other;
}

const hasElementsOf = (one: History, other: History) =>
  one.length === other.length && one.every((message, at) => message === other[at]);

/** Whether a history is what it was in `base`. Such a copy does not bring back what was cut here. */
function isUnchanged(history: History, base: History): boolean {
  return base.length > 0 && history.length === base.length && sharedStart(history, base, []) === base.length;
}

/**
 * Joins two histories of a chat. The one that continues the other stays, else the one with the newest message. `base`
 * is what both came from, if that is known. The very list of a side is given back when nothing in it is new.
 */
export function joinHistories(ours: ChatMessage[], theirs: ChatMessage[], base: History = []): JoinedHistory {
  const start = sharedStart(ours, theirs, base);
  const [ourRest, theirRest] = [ours.slice(start), theirs.slice(start)];
  const lackedByUs = firstLacking(ourRest, theirRest);
  const lackedByThem = firstLacking(theirRest, ourRest);
  const isCutHere = lackedByUs !== undefined && isUnchanged(theirs, base);
  const isOpen = Boolean(lackedByUs) === Boolean(lackedByThem);
  const oursStays = isCutHere || (isOpen ? isNewer(ourRest, theirRest) : !lackedByUs);

  const shared = ours.slice(0, start).map((mine, at) => joinMessage(mine, theirs[at] as ChatMessage, base[at]));
  const joined = [...shared, ...(oursStays ? ourRest : theirRest)];
  const messages = [theirs, ours].find((side) => hasElementsOf(joined, side)) ?? joined;
  if (isCutHere || !lackedByUs || !lackedByThem) return { messages };
  return { messages, lost: oursStays ? { side: 'theirs', from: lackedByUs } : { side: 'ours', from: lackedByThem } };
}
