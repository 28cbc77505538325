// Which of a turn's tasks and cards a reply's questions hold.
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskWaitEntry } from '../../conversations/task-fields.ts';
import type { TurnCompletion } from '../completion.ts';
import type { Tasks } from '../tasks/index.ts';
import type { WaitRequest } from '../user-waits.ts';

export interface HeldTask {
  task: ChatMessage;
  /** Those that wait; empty for a task without cards. */
  cardIds: string[];
}

export interface Question extends WaitRequest {
  group: string;
  createdAt: number;
}

/** A question that names nothing is for all of the turn's work. */
const isFor = ({ id }: WaitRequest, { _taskExecution }: ChatMessage, cardId?: string) =>
  !id || id === _taskExecution || id === cardId;

export function heldTasks(
  requests: readonly WaitRequest[],
  panel: LiveChat,
  { states }: TurnCompletion,
  { turnoCardIds }: Pick<Tasks, 'turnoCardIds'>,
): HeldTask[] {
  const isComplete = (cardId: string) =>
    states.some(({ card, alreadyComplete }) => alreadyComplete && card.id === cardId);
  return (panel._turnTaskUsers ?? []).flatMap((task) => {
    const owned = turnoCardIds(panel, [task]);
    const cardIds = owned.filter((id) => !isComplete(id) && requests.some((request) => isFor(request, task, id)));
    const isHeld = cardIds.length > 0 || (owned.length === 0 && requests.some((request) => isFor(request, task)));
    return isHeld ? [{ task, cardIds }] : [];
  });
}

export function entriesOf({ task, cardIds }: HeldTask, questions: readonly Question[]): TaskWaitEntry[] {
  return questions.flatMap((question) => {
    const { group, createdAt, reason } = question;
    const ids = cardIds.filter((id) => isFor(question, task, id));
    const isWhole = cardIds.length === 0 && isFor(question, task);
    return ids.length > 0 || isWhole ? [{ group, createdAt, reason, ids }] : [];
  });
}
