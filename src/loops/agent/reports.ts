// Reports of passes, among what the user and the loop agent say to each other.
import { withoutMentions } from '../../agents/mentions.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { asksOrAnswers } from '../../conversations/unanswered.ts';

/** A report as the user and the loop agent read it. What a loop has found may be a stranger's words, as in a mail. */
export function reportOf(line: string): Pick<ChatMessage, 'content' | 'text'> {
  const content = withoutMentions(line);
  return content === line ? { content } : { content, text: line };
}

/**
 * Whether a message answers a request. What only the agent reads, like the note of a try that was cut, leaves it open.
 */
const answers = (message: ChatMessage) =>
  message.role !== 'user' && !message._retried && !message._hidden && asksOrAnswers(message);

/**
 * Adds a report above a request that is still open, which stays the last word: its agent reads the history to its end.
 * Answers that request.
 */
export function addReport(history: ChatMessage[], report: ChatMessage): ChatMessage | undefined {
  const answered = history.findLastIndex(answers);
  const isOpen = (message: ChatMessage) => message.role === 'user' && !message._taskStopped && asksOrAnswers(message);
  const open = history.findIndex((message, at) => at > answered && isOpen(message));
  history.splice(open < 0 ? history.length : open, 0, report);
  return open < 0 ? undefined : history[open + 1];
}
