// Chats made from others. They share no object with their sources, whose messages go on being changed in place.
import { recordsOf, textOf } from '../../base/json.ts';
import { shortened } from '../../base/prose.ts';
import { errorIn } from '../index-entry.ts';
import type { ChatMessage } from '../records.ts';
import { asksOrAnswers } from '../unanswered.ts';
import { cardsIn } from './archive/needed.ts';
import { AUTOMATIC_TITLE_MAX, newestAnswer } from './derive.ts';
import { withoutSystemNotes } from './sent.ts';

const answers = (message: ChatMessage) => message.role !== 'user' && !message._retried && asksOrAnswers(message);

/** The history without its newest line, if that waits for the user. It does so in the source alone. */
export function withoutOpenLine(
  history: readonly ChatMessage[],
  isAccepted: (key: string) => boolean,
): readonly ChatMessage[] {
  const answer = newestAnswer(history);
  if (!answer?.appRk || isAccepted(answer.appRk)) return history;
  const { appRk, appSummary, appActions, ...others } = answer;
  return history.map((message) => (message === answer ? others : message));
}

/**
 * The message without its work. Only the source's agent works on its cards, is answered about them, and tries a failed
 * task again after a restart.
 */
function withoutWork(message: ChatMessage): ChatMessage {
  if (message.role === 'assistant') return errorIn(textOf(message.content)) ? { ...message, _lasting: true } : message;
  const cardIds = cardsIn(message);
  if (!message._taskPending || cardIds.length === 0) return message;
  const { _taskWaitingUser, _taskWaitingOnly, _taskCountStalled, _countStalledAt, _countStallCardPrior, ...others } =
    message;
  return { ...others, _taskPending: false, _taskRetired: true, _retiredCardIds: cardIds };
}

/** The history of a copy, without the tasks at its end, which would be carried out a second time there. */
export function duplicateHistory(history: readonly ChatMessage[]): ChatMessage[] {
  const answered = history.findLastIndex(answers);
  const task = history.findIndex(({ role, _shared }, at) => at > answered && role === 'user' && !_shared);
  return structuredClone(history.slice(0, task < 0 ? history.length : task).map(withoutWork));
}

export function duplicateTitle(sourceTitle: string, otherTitles: readonly unknown[]): string {
  const base = sourceTitle.replace(/ x\d+$/i, '').trim();
  const taken = new Set(otherTitles.map((title) => textOf(title).trim()));
  let number = 2;
  while (taken.has(`${base} x${number}`)) number++;
  return `${base} x${number}`;
}

const attachmentsOf = ({ attachments }: ChatMessage) =>
  recordsOf(attachments)
    .map(({ path, name }) => textOf(path) || textOf(name))
    .join('|');

function isSame(a: ChatMessage, b: ChatMessage | undefined): boolean {
  return a.role === b?.role && (a.content || '') === (b.content || '') && attachmentsOf(a) === attachmentsOf(b);
}

/** How many messages all histories share from the start on. */
export function sharedStart([first = [], ...others]: readonly (readonly ChatMessage[])[]): number {
  const parting = first.findIndex((message, at) => !others.every((other) => isSame(message, other[at])));
  return parting < 0 ? first.length : parting;
}

/** Joins several histories: the start that all of them share comes once, then the rest of each. */
export function mergedHistory(histories: readonly (readonly ChatMessage[])[]): ChatMessage[] {
  const stored = histories.map(withoutSystemNotes);
  const shared = sharedStart(stored);
  const joined = stored.flatMap((history, at) => (at === 0 ? history : history.slice(shared)));
  return structuredClone(joined.map(withoutWork));
}

export const mergedTitle = (titles: readonly string[]) => shortened(titles.join(' + '), AUTOMATIC_TITLE_MAX);
