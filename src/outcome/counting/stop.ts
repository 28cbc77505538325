// A counted task that stands still rests until the user takes it up again.
import { attempt } from '../../base/answer.ts';
import type { KanbanCard } from '../../board/records.ts';
import { renew } from '../../conversations/live/fresh.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { CardCompletion, TurnCompletion } from '../completion.ts';
import { isCompleted } from '../delivery/cards.ts';
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Counting } from '../reply-outcome.ts';
import { cardFinder } from '../tasks/cards.ts';
import { isSameTask } from './cards.ts';
import { keeperOf } from './turn-tasks.ts';

type StopPorts = Pick<OutcomePorts, 'board' | 'chats' | 'clock'>;

/** Whether the card is about to be done: what the reply delivers of it only has to be stored. */
function isEnding(state: CardCompletion, completion: TurnCompletion): boolean {
  const { _deliveryEligible, deliveryInvalid, reviewDeferred } = completion;
  return Boolean(_deliveryEligible && !deliveryInvalid && !reviewDeferred) && isCompleted(state, completion);
}

/** The tasks with an open count. It may be that of a note to a task that counts nothing itself. */
function openTasks({ directStates, plan, report }: TurnCompletion): ChatMessage[] {
  const open = directStates.filter(({ complete }) => !complete);
  const isNoteOpen = open.length === 0 && !plan?.cardId && !PLAN_LARGO.completionState(plan, report).complete;
  return (isNoteOpen ? directStates.slice(-1) : open).map(({ user }) => user);
}

export function createStop({ board, chats, clock }: StopPorts, parts: Pick<OutcomeParts, 'tasks'>) {
  /** The requests of the other chats that are at work. */
  function otherRequests({ panel }: ChatHost): Set<string> {
    const others = chats.all().filter((chat) => chat.panel !== panel && !chat.panel._disposed);
    const atWork = others.filter((chat) => chat.panel.busy || chat.panel._finalizing);
    return new Set(atWork.flatMap((chat) => chat.panel.reqId || []));
  }

  /** Whether nobody has changed the card, played it again or taken it over since the turn began. */
  function isOurs(card: KanbanCard, state: CardCompletion, host: ChatHost, others: ReadonlySet<string>): boolean {
    if (card.runState === 'done' || state.alreadyComplete || !state.dispatchMatches) return false;
    if (!isSameTask(card, state)) return false;
    if (card.runReqId === state.requestId) return true;
    const frozen = host.panel._turnTaskCards?.get(card.id);
    const isFree = !card.runReqId || !others.has(card.runReqId);
    return isFree && frozen?.card === card && frozen.requestId === state.requestId;
  }

  /** Parks a card. True when it went to "Para revisar". */
  function park(card: KanbanCard, keeper: ChatMessage | undefined, reason: string): boolean {
    const { noAutoRecover = false, executionId = null } = card;
    if (keeper) {
      keeper._countStallCardPrior = { ...keeper._countStallCardPrior, [card.id]: { noAutoRecover, executionId } };
    }
    Object.assign(card, {
      noAutoRecover: true,
      runState: 'idle',
      updatedAt: clock.now(),
    } satisfies Partial<KanbanCard>);
    return attempt(() => board.kbAParaRevisar(card, reason)) === true;
  }

  function parkCards(host: ChatHost, completion: TurnCompletion, reason: string) {
    const others = otherRequests(host);
    const cardOf = cardFinder(board);
    const keepers = new Set<ChatMessage>();
    const result = { movidas: 0, ajenas: 0 };
    for (const state of completion.states) {
      const card = cardOf(state.card.id);
      if (!card || isEnding(state, completion)) continue;
      if (isOurs(card, state, host, others)) {
        const keeper = keeperOf(card.id, completion.users, parts.tasks);
        if (keeper) keepers.add(keeper);
        if (park(card, keeper, reason)) result.movidas++;
      } else if (card.runState === 'running' && others.has(card.runReqId ?? '')) {
        result.ajenas++;
      }
    }
    return { keepers, result };
  }

  return function stopCountedContinuation(host, completion, reason) {
    renew(host.panel, { _planTimer: null });
    const { keepers, result } = parkCards(host, completion, reason);
    const stalled = [...keepers, ...openTasks(completion)];
    for (const task of stalled) Object.assign(task, { _taskCountStalled: true, _countStalledAt: clock.now() });
    const plan = host.plan();
    if (stalled.length > 0 && PLAN_LARGO.enMarcha(plan)) host.setPlan(PLAN_LARGO.cierra(plan));
    if (completion.states.length > 0) {
      board.save();
      attempt(() => board.repaint());
    }
    return result;
  } satisfies Counting['stopCountedContinuation'];
}
