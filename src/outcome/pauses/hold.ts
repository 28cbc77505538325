// A reply's questions enter the chat, and what they hold stands still from then on, whatever the store does.
import { attempt } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { randomBase36 } from '../../base/ids.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import { renew } from '../../conversations/live/fresh.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskWaitEntry } from '../../conversations/task-fields.ts';
import type { TurnCompletion } from '../completion.ts';
import { deliveryMessages } from '../delivery-blocks.ts';
import { deliveryScopes } from '../scopes.ts';
import { setWait } from '../tasks/holds.ts';
import type { Tasks } from '../tasks/index.ts';
import { taskKey } from '../tasks/kinds.ts';
import type { ChatTurn, TurnEffects } from '../turn.ts';
import type { WaitRequest } from '../user-waits.ts';
import { cardReason, pauseText } from './texts.ts';

const REASON_LENGTH_MAX = 300;

export interface HeldTask {
  task: ChatMessage;
  /** The cards that wait; empty for a task without cards. */
  cardIds: string[];
}

interface Question extends WaitRequest {
  group: string;
  createdAt: number;
}

/**
 * Whether a question is for this task, or for this card of it. One that names nothing is for all of the turn's work.
 */
const isFor = ({ id }: WaitRequest, { _taskExecution }: ChatMessage, cardId?: string) =>
  !id || id === _taskExecution || id === cardId;

/** Which of a turn's tasks and cards a reply's questions hold. */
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

function entriesOf({ task, cardIds }: HeldTask, questions: readonly Question[]): TaskWaitEntry[] {
  return questions.flatMap((question) => {
    const { group, createdAt, reason } = question;
    const ids = cardIds.filter((id) => isFor(question, task, id));
    const isWhole = cardIds.length === 0 && isFor(question, task);
    return ids.length > 0 || isWhole ? [{ group, createdAt, reason, ids }] : [];
  });
}

export interface Held {
  requests: readonly WaitRequest[];
  tasks: readonly HeldTask[];
  cards: readonly KanbanCard[];
}

export function createHolding({ board, clock }: { board: CardBoard; clock: Clock }) {
  function holdCard(card: KanbanCard, task: ChatMessage, entries: readonly TaskWaitEntry[]): void {
    const questions = entries.filter(({ ids }) => ids.includes(card.id));
    if (questions.length === 0) return;
    const { waitingForUser: before, noAutoRecover, executionId = null } = card;
    Object.assign(card, {
      waitingForUser: {
        owner: taskKey(task),
        executionId,
        reason: questions.map(({ reason }) => reason).join('\n'),
        priorNoAutoRecover: Boolean(before ? before.priorNoAutoRecover : noAutoRecover),
      },
      runState: 'idle',
      noAutoRecover: true,
      updatedAt: clock.now(),
    } satisfies Partial<KanbanCard>);
    const reason = cardReason(questions);
    attempt(() => board.kbAParaRevisar(card, reason));
    if (board.kbAparcadaId(card.id)) card.revisarMotivo = reason.slice(0, REASON_LENGTH_MAX);
  }

  /** Has the tasks and cards wait for the user, and answers the message that asks. */
  return function hold(
    { host, reqId }: ChatTurn,
    answer: TurnEffects & { text: string },
    { requests, tasks, cards }: Held,
  ): ChatMessage {
    const { panel } = host;
    const createdAt = clock.now();
    const reply = `${reqId}:${randomBase36(11)}`;
    const questions = requests.map((one, at) => ({ ...one, group: `${reply}:${at}`, createdAt }));
    // Read before the waits are set, which take their cards out of the turn's scopes.
    const scopes = deliveryScopes(panel._turnTaskUsers, panel._turnTaskCards);
    const units = deliveryMessages(answer.text, scopes, createdAt, requests);

    for (const held of tasks) {
      const { task } = held;
      const entries = entriesOf(held, questions);
      setWait(task, [...(task._taskWaitingUser?.entries ?? []), ...entries]);
      task._taskPending = true;
      for (const card of cards) holdCard(card, task, entries);
    }
    // The reply came to its end, so no restart has to go on with one that was cut before it.
    host.setPendingContinuation(null);
    if (cards.some(({ id }) => id === host.plan()?.cardId)) renew(panel, { _planTimer: null });

    const question: ChatMessage = {
      role: 'assistant',
      content: pauseText(answer.text, requests),
      ts: createdAt,
      waitingForUser: true,
      _waitGroups: questions.map(({ group }) => group),
      toolActions: [...(answer.actions ?? [])],
    };
    host.history().push(...units.map((unit) => ({ ...unit, _deliveryPause: true })), question);
    return question;
  };
}
