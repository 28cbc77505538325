// What the turn works on, in the words in which it was asked for. They reach the agent whole, however long ago they
// were written and whatever the conversation was cut down to.
import { saysFull } from '../../../accounts/failures/refusals.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { isNamed, isVisible, tasksOfTurn } from '../../../outcome/tasks/kinds.ts';
import { hadRead, isReply } from '../../../outcome/tasks/replies.ts';
import { isYes } from '../../../outcome/tasks/yes.ts';
import { contentOf, serialize } from '../../transcript.ts';
import { hasActed, type Turn, type TurnFailure } from '../turn.ts';
import { MAX_CHARS } from './window.ts';

type Messages = readonly ChatMessage[];

const HEADING =
  '[The open task: its order and what the user has said on it since, complete and word for word. All of it still ' +
  'holds, whatever a summary says or leaves out.]';

export const RECENT_HEADING = '[Recent conversation]\n';

/** The application's note that the user has edited the card. */
const isEditOf = (cardId: string, message: ChatMessage) =>
  message.role === 'user' && message._hidden && message._aviso && contentOf(message).includes(`[${cardId}]`);

/** The newest words of the task's cards. A note on one that was edited while it waited stands right before the task. */
function editsOf(task: ChatMessage, messages: Messages): ChatMessage[] {
  const cardIds = new Set([task.kbCard ?? [], task._ownedCardIds ?? []].flat());
  if (cardIds.size === 0) return [];
  const since = messages.slice(Math.max(messages.indexOf(task) - 1, 0));
  return [...cardIds].flatMap((id) => since.findLast((message) => isEditOf(id, message)) ?? []);
}

/** The reply that a message answers: one that holds its task, or the last one before a yes. */
function questionOf(message: ChatMessage, messages: Messages): ChatMessage[] {
  const { _respondeA } = message;
  if (!_respondeA) return [];
  const isQuestion = (one: ChatMessage) =>
    hadRead(message, one) && (isYes(message) ? isReply(one) : Boolean(one.waitingForUser));
  const before = messages.slice(0, messages.indexOf(message));
  // A second answer is for an earlier question than the last one.
  const isOfItsTask = (one: ChatMessage, at: number) =>
    isQuestion(one) && tasksOfTurn(before, at).some((task) => isNamed(task, _respondeA));
  const question = (isYes(message) ? undefined : before.findLast(isOfItsTask)) ?? before.findLast(isQuestion);
  return question ? [question] : [];
}

/** What was steered into the tasks, and each answer after its question. A message with a card is a task of its own. */
function saidOn(tasks: Messages, messages: Messages): ChatMessage[] {
  return messages.flatMap((message) => {
    const { _duenos, _respondeA, kbCard } = message;
    // Few name a task at all, and the work of days has thousands.
    if (!(_duenos || _respondeA) || kbCard || !isVisible(message)) return [];
    if (!tasks.some((task) => isNamed(task, _duenos) || isNamed(task, _respondeA))) return [];
    return [...questionOf(message, messages), message];
  });
}

/** The messages that make up the turn's open task, oldest first. Without named tasks it is the user's last word. */
export function openTaskOf({ messages, tasks = [] }: Pick<Turn, 'messages' | 'tasks'>): ChatMessage[] {
  // From the end: most turns work on the last message, and a long chat has thousands.
  const named = tasks.flatMap((key) => messages.findLast(({ _taskExecution }) => _taskExecution === key) ?? []);
  const words = named.length > 0 ? named : [messages.findLast(isVisible) ?? []].flat();
  // A yes says nothing without its question.
  const asked = words.flatMap((task) => [...questionOf(task, messages), task]);
  const first = Math.min(...asked.map((task) => messages.indexOf(task)));
  const since = messages.slice(Math.max(first - 1, 0));
  const openTask = new Set([...asked, ...saidOn(asked, since), ...asked.flatMap((task) => editsOf(task, since))]);
  return since.filter((message) => openTask.has(message));
}

/**
 * What stands before the shown messages when they lack some of the task: that part, and a heading that sets them apart
 * from it. Else empty.
 */
export function openTaskBefore(shown: Messages, openTask: Messages): string {
  const rest = openTask.filter((message) => !shown.includes(message));
  return rest.length > 0 ? `${HEADING}\n${serialize(rest)}\n\n${RECENT_HEADING}` : '';
}

const tooLong = (length: number) =>
  `Tu encargo tiene ${length.toLocaleString('es')} caracteres y no cabe entero en este modelo, así que no he empezado. ` +
  'Guarda el texto en un archivo, adjúntalo y escribe solo lo que hay que hacer con él.';

/**
 * Tells the user of a task that fits no prompt. It is sent whole, however long, since any part of it may say what must
 * not be done, and so it ends its turn.
 */
export function tellIfTooLong(failure: TurnFailure, turn: Turn): TurnFailure {
  const said = `${failure.providerDiagnostic ?? ''} ${failure.message}`;
  if (hasActed(failure) || !saysFull(said)) return failure;
  const length = openTaskOf(turn).reduce((sum, message) => sum + contentOf(message).length, 0);
  // The rest of a prompt always fits.
  if (length <= MAX_CHARS) return failure;
  return Object.assign(failure, { message: tooLong(length), needsUser: true, lasting: true });
}
