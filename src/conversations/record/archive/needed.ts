// What a long chat cannot do without, however old: its open tasks, whatever speaks of them, and what cards hang on.
import type { ChatMessage } from '../../records.ts';
import type { TaskKey } from '../../task-fields.ts';

type Name = TaskKey | null | undefined;

/** Whether a task may still go on: unfinished or waiting for the user's answer, and not stopped by him. */
const isOpenTask = ({ role, _taskPending, _taskWaitingUser, _taskStopped, _taskRetired }: ChatMessage) =>
  role === 'user' && Boolean(_taskPending ?? _taskWaitingUser) && !_taskStopped && !_taskRetired;

const namesOfTask = ({ _taskExecution, ts, _taskBatchId, _taskWaitingUser }: ChatMessage): Name[] => [
  _taskExecution,
  ts,
  _taskBatchId,
  ...(_taskWaitingUser?.entries ?? []).map(({ group }) => group),
];

export const cardsIn = ({ kbCard, kbCardIds, _ownedCardIds, _paraTarjetas, _sigueTarjetas }: ChatMessage): string[] => [
  ...(kbCard ? [kbCard] : []),
  ...[kbCardIds, _ownedCardIds, _paraTarjetas, _sigueTarjetas].flatMap((ids) => ids ?? []),
];

/** The tasks and lines that a message is about. */
const namesIn = (message: ChatMessage): Name[] => [
  message._taskExecution,
  message._taskBatchId,
  message._sigueTarea,
  message.appRk,
  ...(message._duenos ?? []),
  ...(message._worksOn ?? []),
  ...(message._respondeA ?? []),
  ...(message._waitGroups ?? []),
  ...(message._taskOwners ?? []),
  ...(message._countedDraftOwners ?? []),
  ...(message._completionDelivery?.owners ?? []),
  ...[...(message._deliveryScopes ?? []), ...(message._directiveIntent?.scopes ?? [])].map(({ owner }) => owner),
];

/**
 * Tells which messages a chat cannot do without. `ofCards`: the ids of cards that are not done, and the keys of their
 * lines. While they are unknown, any card counts.
 */
export function neededIn(
  messages: readonly ChatMessage[],
  ofCards: Iterable<string> | undefined,
): (message: ChatMessage) => boolean {
  const names = new Set<Name>([...(ofCards ?? []), ...messages.filter(isOpenTask).flatMap(namesOfTask)]);
  for (const nobody of ['', null, undefined]) names.delete(nobody);
  const isNamed = (name: Name) => names.has(name);
  return (message) =>
    isOpenTask(message) || namesIn(message).some(isNamed) || cardsIn(message).some((id) => !ofCards || isNamed(id));
}
