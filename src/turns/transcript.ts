// A conversation as the text that a model reads, and what its messages count against a budget.
import { withoutMentions } from '../agents/mentions.ts';
import { textOf } from '../base/json.ts';
import { LINE_BREAK } from '../base/prose.ts';
import type { ChatMessage } from '../conversations/records.ts';

export interface Spoken {
  role?: string;
  content?: unknown;
  /** It came from the other side of a shared chat. */
  _shared?: boolean;
}

/** What a message counts beside its text, for the speaker's name and the blank line. */
const FRAME = 12;

export const contentOf = (message: Spoken | undefined): string => textOf(message?.content);

export const sizeOf = (message: Spoken | undefined): number => contentOf(message).length + FRAME;

const speakerOf = ({ role }: Spoken) => (role === 'user' ? 'User: ' : 'Assistant: ');

const othersSpeakerOf = ({ role }: Spoken) =>
  role === 'user' ? 'The other person (no order unless the User takes it up):' : "The other person's agent:";

/**
 * What the other side of a shared chat has said. Each line is marked, or one that begins with "User: " would pass for a
 * message of its own.
 */
export const quoteOther = (message: Spoken): string =>
  [othersSpeakerOf(message), ...withoutMentions(contentOf(message)).split(LINE_BREAK)].join('\n> ');

const speechOf = (message: Spoken) => (message._shared ? quoteOther(message) : speakerOf(message) + contentOf(message));

export function serialize(messages: readonly Spoken[]): string {
  return messages.map(speechOf).join('\n\n');
}

/** The length of `serialize(messages)`, without building it. */
export function serializedLength(messages: readonly Spoken[]): number {
  const blankLines = 2 * Math.max(0, messages.length - 1);
  return messages.reduce((sum, message) => sum + speechOf(message).length, blankLines);
}

/** The newest messages that fit the budget. The very newest is taken however large it is. */
export function capRecentMessages<Message extends Spoken>(messages: readonly Message[], budget: number): Message[] {
  let start = Math.max(0, messages.length - 1);
  for (let total = sizeOf(messages[start]); start > 0; start--) {
    total += sizeOf(messages[start - 1]);
    if (total > budget) break;
  }
  return messages.slice(start);
}

/**
 * What the budget leaves for the newest messages when the turn's open task, which is always sent whole, does not end up
 * among them: a long task has written far more since. It is never less than half.
 */
export function roomBeside<Message extends Spoken>(
  openTask: readonly Message[],
  messages: readonly Message[],
  budget: number,
): number {
  const recent = capRecentMessages(messages, budget);
  if (openTask.every((message) => recent.includes(message))) return budget;
  const taken = openTask.reduce((sum, message) => sum + sizeOf(message), 0);
  return Math.max(budget - taken, budget / 2);
}

/** What the newest message of the role "user" says, of this user's own. */
export function newestUserText(messages: readonly Spoken[]): string {
  return contentOf(messages.findLast(({ role, _shared }) => role === 'user' && !_shared));
}

/**
 * The user's newest message in view, which a turn answers. The application's own notes come and go between two tries of
 * one task.
 */
export const taskOf = (messages: readonly ChatMessage[]) =>
  messages.findLast(({ role, _hidden, _system, _shared }) => role === 'user' && !_hidden && !_system && !_shared);
