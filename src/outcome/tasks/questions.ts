// What tasks have asked the user, and which message can be the answer.
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskWaitEntry } from '../../conversations/task-fields.ts';
import { resumeParts, writtenText } from '../wait-answers.ts';
import { isVisible } from './kinds.ts';

export interface Question {
  message: ChatMessage;
  /** Its place in the history. */
  at: number;
  /** That of the first message which the user wrote after reading it. */
  firstReplyAt: number;
}

/** One question of one task, still unanswered. */
export interface OpenWait {
  entry: TaskWaitEntry;
  question: Question;
}

export interface Reply {
  message: ChatMessage;
  at: number;
  /** The cards that it names. With some, it answers for them alone. */
  cardIds: readonly string[];
  /** A bare "continue", with nothing to go on with but what waits. */
  isLastResort: boolean;
}

function firstReplyAt(history: readonly ChatMessage[], questionAt: number): number {
  const asked = history[questionAt]?.ts ?? 0;
  for (let at = questionAt + 1; at < history.length; at++) {
    const message = history[at];
    // One that was queued before the question does not answer it.
    if (message && isVisible(message) && !message._automatic && (message.ts ?? asked) >= asked) return at;
  }
  return history.length;
}

/** What tasks have asked the user, by wait group. */
export function questionsOf(history: readonly ChatMessage[], groups: ReadonlySet<string>): Map<string, Question> {
  const questions = new Map<string, Question>();
  for (const [at, message] of history.entries()) {
    const asked = message.waitingForUser ? message._waitGroups?.filter((group) => groups.has(group)) : undefined;
    if (!asked?.length) continue;
    const question = { message, at, firstReplyAt: firstReplyAt(history, at) };
    for (const group of asked) questions.set(group, question);
  }
  return questions;
}

/** It needs no word that ties it to the question, and is for everything that was asked with it. */
export const isBound = ({ at, isLastResort }: Reply, question: Question) =>
  at > question.at && (isLastResort || at <= question.firstReplyAt);

/** What follows the answer; undefined when the message is none. */
export function answerTo({ entry, question }: OpenWait, reply: Reply): string | undefined {
  const { message, at, cardIds } = reply;
  const asked = entry.createdAt || question.message.ts || 0;
  if (at < question.at || (message.ts ?? 0) <= asked) return undefined;
  if (!cardIds.every((id) => entry.ids.includes(id))) return undefined;
  return resumeParts(writtenText(message), entry.reason, cardIds.length > 0 || isBound(reply, question))?.task;
}
