import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { CountingPlan, LongPlan, ProgressReport } from '../../plans/records.ts';
import type { CardCompletion, Completions, TaskCompletion } from '../completion.ts';
import type { OutcomeParts } from '../ports.ts';
import { cardFinder } from '../tasks/cards.ts';
import { taskText } from '../wait-answers.ts';
import { createAskedUnits, originOf } from './asked-units.ts';
import { countedCard, isSameRun, withReport } from './cards.ts';
import { claimsOf, type Reports } from './claims.ts';
import { type TurnTask, turnTasks } from './turn-tasks.ts';

const { completionState, enMarcha } = PLAN_LARGO;

const isCounted = (plan: CountingPlan | null) => (plan?.total ?? 0) > 0;

/** Finds the report on a count by its names. One that names nothing is on the turn's count, unless there are several. */
function reportFinder(reports: Reports, counts: readonly { plan: CountingPlan | null }[]) {
  const unnamed = counts.filter(({ plan }) => isCounted(plan)).length < 2 ? reports.get('') : undefined;
  return (plan: CountingPlan | null, ...names: (string | undefined)[]): ProgressReport | null => {
    const [named] = names.flatMap((name) => (name && reports.get(name)) || []);
    return named ?? (isCounted(plan) ? unnamed : undefined) ?? null;
  };
}

/** The chat's open plan, unless an earlier task has left it. `planned`: the task of the turn that opened it. */
function planOfTurn(
  plan: LongPlan | undefined,
  cards: readonly KanbanCard[],
  planned: TurnTask | undefined,
): LongPlan | null {
  if (!enMarcha(plan)) return null;
  const card = cards.find(({ id }) => id === plan.cardId);
  const isOurs = plan.cardId ? card && isSameRun(plan, card) : planned;
  return isOurs ? plan : null;
}

export function createCompletion({ board }: { board: CardBoard }, parts: Pick<OutcomeParts, 'tasks'>) {
  const asked = createAskedUnits(board);

  function countedTask(user: ChatMessage): Pick<TaskCompletion, 'user' | 'plan'> {
    const units = asked.unitsOf(user);
    return { user, plan: units > 0 ? (user.completionProgress ?? { cuenta: units, total: units }) : null };
  }

  return function completionForTurn(reply, host) {
    const { doneIds, reports, text } = claimsOf(reply);
    const tasks = turnTasks(host, parts.tasks);
    const users = tasks.map(({ user }) => user);
    const frozen = host.panel._turnTaskCards;
    // A card that the user stops meanwhile leaves its task, though the turn goes on.
    const owned = new Set(tasks.flatMap((task) => task.cardIds));
    const cardIds = [...owned].filter((id) => !frozen || frozen.has(id));
    const cardOf = cardFinder(board);
    // One that is gone, or is another agent's, is none of this turn's work.
    const cards = cardIds.flatMap((id) => cardOf(id) ?? []).filter((card) => host.isAgentOf(card));

    const countedCards = cards.map((card) => countedCard(card, frozen?.get(card.id), tasks, asked));
    const countedTasks = tasks.filter(({ isPlain }) => isPlain).map(({ user }) => countedTask(user));
    const reportOn = reportFinder(reports, [...countedCards, ...countedTasks]);
    const states = countedCards.map((card) => withReport(card, reportOn(card.plan, card.card.id)));
    const directStates = countedTasks.map((task): TaskCompletion => {
      const report = reportOn(task.plan, task.user._taskExecution);
      return { ...task, report, ...completionState(task.plan, report) };
    });

    const origen = host.plan()?.origen;
    const planned = tasks.findLast(({ user }) => originOf(taskText(user)) === origen);
    const plan = planOfTurn(host.plan(), cards, planned);
    // A note to a task at work is no scope of its own: what it counts is reported with that task.
    const isNote = planned?.isPlain === false;
    const taskNames = isNote
      ? [...cardIds, ...countedTasks.map(({ user }) => user._taskExecution)]
      : [cardIds.length === 1 ? cardIds[0] : undefined, planned?.user._taskExecution];
    const planNames = plan?.cardId ? [plan.cardId] : taskNames;
    const report = plan && reportOn(plan, ...planNames);
    const isPlanOver = states.some(({ card, alreadyComplete }) => alreadyComplete && card.id === plan?.cardId);

    const isClosed = ({ card, complete, alreadyComplete }: CardCompletion) =>
      complete && (alreadyComplete || doneIds.includes(card.id));
    // Whatever else the reply calls done closes nothing, and leaves nothing open.
    const complete =
      (isPlanOver || completionState(plan, report).complete) &&
      directStates.every((task) => task.complete) &&
      states.every(isClosed);
    return { complete, states, directStates, plan, report, users, doneIds, doneText: reply, text };
  } satisfies Completions['completionForTurn'];
}
