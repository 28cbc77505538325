// Agents that answer each other would never end. So each of their messages tells how many went before it since a word of
// the user or a card, and one too many waits for the user.
import type { ChatHost } from '../conversations/live/host.ts';
import type { QueueEntry } from '../conversations/live/turn.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { AUTO_CHAIN_MAX } from './ports.ts';
import { drives } from './tasks/kinds.ts';

/** What the sender's done line says of a message that waits. */
export const WAITS_THERE = 'it waits there for a word of the user, after too many messages among agents';

export const isTooMany = (relays: number) => relays > AUTO_CHAIN_MAX;

const isLate = ({ msg }: QueueEntry) => isTooMany(msg._relevos ?? 0);

/** Whether such messages alone wait in the chat's queue. Behind anything else, they take their turn like all others. */
export function waitsForUser({ panel, history }: Pick<ChatHost, 'panel' | 'history'>): boolean {
  const owed = panel.queue.filter(({ msg }) => !history().includes(msg));
  return owed.length > 0 && owed.every(isLate);
}

/**
 * Whether the message put the turn to work. A hidden note counts only when it tells whom it is from, or for which tasks
 * it is.
 */
const isWord = (message: ChatMessage) =>
  drives(message) && Boolean(!message._hidden || message._relevos || message._paraTarjetas || message._duenos);

/** How many such messages have led to the running turn of this chat. What it writes to others counts one more. */
export function relaysOf({ panel, history }: Pick<ChatHost, 'panel' | 'history'>): number {
  const word = history().findLast(isWord);
  const isForTasks = word?._hidden && !word._relevos;
  const words = isForTasks ? (panel._turnTaskUsers ?? []) : [word];
  return Math.max(0, ...words.map((one) => one?._relevos ?? 0));
}

/** Begins the count anew, because the user has spoken in this chat. True when something had waited for that. */
export function letGoOn({ panel }: Pick<ChatHost, 'panel'>): boolean {
  const waiting = panel.queue.filter(isLate);
  for (const { msg } of waiting) delete msg._relevos;
  return waiting.length > 0;
}
