// What a reply completes: found out before its delivery is stored, and done once that is on disk.
import type { CardAnswer } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { DeliveryScope } from '../../conversations/reply-fields.ts';
import type { CountingPlan, ProgressReport } from '../../plans/records.ts';
import type { CardCompletion, TurnCompletion } from '../completion.ts';
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { ReplyTurn } from '../reply-outcome.ts';
import { deliveryScopes, overlaps } from '../scopes.ts';
import { kbRespuestaDeMensaje } from './card-answer.ts';
import { cardCheck, isCompleted, receiptOf } from './cards.ts';
import { completedTaskOutput } from './deliverable.ts';
import { deliveryIn } from './units.ts';

const CARD_DONE = 'completed a Kanban card';

function isUsable(report: ProgressReport | null): report is ProgressReport {
  const { hechos, total } = report ?? { hechos: -1, total: 0 };
  return Number.isSafeInteger(hechos) && Number.isSafeInteger(total) && hechos >= 0 && total > 0 && hechos <= total;
}

const counted = <Plan extends CountingPlan>(plan: Plan, report: ProgressReport): Plan => ({
  ...plan,
  total: Math.max(plan.total, report.total),
  completionReport: report,
});

/**
 * Keeps what a reply reports of counted work, for the turns that go on with it. `holds`: the turn may still say something
 * of the card.
 */
function keepCounts(
  { states, directStates, plan, report }: TurnCompletion,
  host: ChatHost,
  holds: (state: CardCompletion) => boolean,
): void {
  for (const state of states) {
    const isOurs = !state.alreadyComplete && holds(state);
    if (!isOurs || !state.plan?.total || !isUsable(state.report)) continue;
    const { card, executionId = null } = state;
    card.completionProgress = { ...counted(state.plan, state.report), executionId };
  }
  for (const state of directStates) {
    if (state.plan && isUsable(state.report)) state.user.completionProgress = counted(state.plan, state.report);
  }

  const longPlan = host.plan();
  const planned = states.find(({ card }) => card.id === plan?.cardId);
  if (!plan || !longPlan || !isUsable(report) || (plan.cardId && !(planned && holds(planned)))) return;
  host.setPlan(counted(longPlan, report));
}

/** The scopes of cards that the user stopped or played again meanwhile. */
const withdrawnScopes = (users: readonly ChatMessage[]): DeliveryScope[] =>
  users.flatMap(({ _taskExecution: owner = '', _retiredCardIds = [] }) =>
    _retiredCardIds.map((cardId) => ({ owner, cardId, executionId: null })),
  );

export function createCommit({ board, clock }: Pick<OutcomePorts, 'board' | 'clock'>, parts: OutcomeParts) {
  function saveBoard({ states }: TurnCompletion): void {
    if (states.length > 0) board.save();
  }

  /** Leaves cards open that were edited, played again or taken by another turn, and the turn with them. */
  function dropLostCards(completion: TurnCompletion, holds: (state: CardCompletion) => boolean): void {
    for (const state of completion.states) {
      if (holds(state)) continue;
      state.complete = false;
      completion.complete = false;
    }
  }

  function review(completion: TurnCompletion, host: ChatHost): void {
    const holds = cardCheck(board, host);
    dropLostCards(completion, holds);
    keepCounts(completion, host, holds);
  }

  /** The answer that each completed card will show, by card id. */
  function answersOf(completion: TurnCompletion, host: ChatHost): Map<string, CardAnswer | null> | undefined {
    const { users, states, doneText } = completion;
    const { _turnTaskCards } = host.panel;
    const stateOf = (id: string | null) => states.find(({ card }) => card.id === id);
    const scopes = deliveryScopes(users, _turnTaskCards).filter(({ cardId }) => !stateOf(cardId)?.alreadyComplete);
    // The agent knows nothing of cards that were taken from it, and may deliver them with the others.
    const isLeft = ({ cardId }: DeliveryScope) => cardId === null || stateOf(cardId) !== undefined;
    const taken = [...scopes.filter((scope) => !isLeft(scope)), ...withdrawnScopes(users)];
    const delivered = taken.filter(({ cardId }) => doneText.includes(`@@ZUV:delivery:[${cardId}]@@`));
    const { chunks, valid } = deliveryIn(doneText, [...scopes.filter(isLeft), ...delivered]);
    if (!valid) return undefined;

    function answerFor(id: string): CardAnswer | null {
      const scopes = deliveryScopes(users, _turnTaskCards, [id]);
      const own = chunks.filter((chunk) => overlaps(chunk.scopes, scopes)).map(({ text }) => text);
      const owners = users.filter((task) => parts.tasks.taskCardIds([task], true, true).includes(id));
      const selected = { scopes, owners: owners.flatMap(({ _taskExecution }) => _taskExecution ?? []) };
      return kbRespuestaDeMensaje(completedTaskOutput(own.join('\n\n'), host, doneText, selected), clock.now());
    }
    const completed = states.filter((state) => isCompleted(state, completion));
    return new Map(completed.map(({ card }) => [card.id, answerFor(card.id)]));
  }

  function closeCards(completion: TurnCompletion, { host, lineKey, actions }: ReplyTurn): void {
    const { states, doneIds, deliveryAnswers, deliveryMessageId } = completion;
    // Only a turn that ends here has a line for them.
    const line = completion.complete ? lineKey : undefined;
    for (const id of doneIds) {
      const state = states.find(({ card }) => card.id === id);
      if (!state || !isCompleted(state, completion)) continue;
      const receipt = { ...receiptOf(state), deliveryMessageId };
      board.kbCompleta(state.card, { answer: deliveryAnswers?.get(id) ?? null, line, receipt });
      actions.push(CARD_DONE);
      host.cardGroup?.renew();
    }
  }

  /** Has the cards of earlier turns of the same work show the line of the one that ends it. */
  function tieEarlierCards({ states }: TurnCompletion, { lineKey }: ReplyTurn): void {
    for (const { card, alreadyComplete } of states) {
      const { doneAnswer } = card;
      if (alreadyComplete && doneAnswer && !doneAnswer.rk && !doneAnswer.rkPend) doneAnswer.rkPend = lineKey;
    }
  }

  return {
    commitCounts(completion: TurnCompletion, host: ChatHost): void {
      review(completion, host);
      Object.assign(completion, { reviewDeferred: true, complete: false });
      saveBoard(completion);
    },

    /** Fixes what each card will show, and stores the counts. True when the agent has work left. */
    stage(completion: TurnCompletion, host: ChatHost): boolean {
      review(completion, host);
      completion.deliveryAnswers = answersOf(completion, host);
      completion.deliveryInvalid = completion.deliveryAnswers === undefined;
      const isLeft = !completion.complete || completion.deliveryInvalid;
      // A question to the user keeps its task open, and leaves the agent nothing to do.
      if (isLeft || completion.users.some(({ _taskWaitingUser }) => _taskWaitingUser)) completion.complete = false;
      saveBoard(completion);
      return isLeft;
    },

    /** Completes cards and tasks, once the delivery is on disk. */
    commit(completion: TurnCompletion, turn: ReplyTurn): void {
      dropLostCards(completion, cardCheck(board, turn.host));
      closeCards(completion, turn);
      if (!completion.states.every(({ card }) => card.runState === 'done' && card.completionReceipt)) {
        completion.complete = false;
      }
      if (completion.complete) {
        tieEarlierCards(completion, turn);
        for (const task of completion.users) task._taskPending = false;
      }
      if (completion.states.length === 0) return;
      board.save();
      board.repaint();
    },
  };
}
