// A conversation as the text that a model reads, and what its messages count against a budget.
import { textOf } from '../base/json.ts';

export interface Spoken {
  role?: string;
  content?: unknown;
  _hidden?: boolean;
  _duenos?: unknown;
}

/** Stands for the speaker's name and the blank line. */
const FRAME = 12;

export const contentOf = (message: Spoken | undefined): string => textOf(message?.content);

export const sizeOf = (message: Spoken | undefined): number => contentOf(message).length + FRAME;

const speakerOf = ({ role }: Spoken) => (role === 'user' ? 'User: ' : 'Assistant: ');

export function serialize(messages: readonly Spoken[]): string {
  return messages.map((message) => speakerOf(message) + contentOf(message)).join('\n\n');
}

/** The length of `serialize(messages)`, without building it. */
export function serializedLength(messages: readonly Spoken[]): number {
  const blankLines = 2 * Math.max(0, messages.length - 1);
  return messages.reduce((sum, message) => sum + speakerOf(message).length + contentOf(message).length, blankLines);
}

/**
 * The newest messages that fit the budget. The very newest is taken however large it is, and so is an open task to which
 * something was added: the notes after a cut, or a further word of the user, say nothing without it.
 */
export function capRecentMessages<Message extends Spoken>(messages: readonly Message[], budget: number): Message[] {
  const answer = messages.findLastIndex(({ role, _hidden }) => role !== 'user' && !_hidden);
  const isAdded = (at: number) => at > answer && Boolean(messages[at]?._hidden || messages[at]?._duenos);
  let start = Math.max(0, messages.length - 1);
  for (let total = sizeOf(messages[start]); start > 0; start--) {
    total += sizeOf(messages[start - 1]);
    if (total > budget && !isAdded(start)) break;
  }
  return messages.slice(start);
}

/** What the newest message of the role "user" says. */
export function newestUserText(messages: readonly Spoken[]): string {
  return contentOf(messages.findLast(({ role }) => role === 'user'));
}
