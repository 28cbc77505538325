// How far each card of a turn has come, and whether it is still the turn's to complete.
import type { CompletionReceipt, KanbanCard } from '../../board/records.ts';
import type { FrozenCard } from '../../conversations/live/outcome.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { ProgressReport } from '../../plans/records.ts';
import type { CardCompletion } from '../completion.ts';
import { freezeCard } from '../tasks/frozen-card.ts';
import { isOfAnotherRun } from '../tasks/holds.ts';
import type { AskedUnits } from './asked-units.ts';
import type { TurnTask } from './turn-tasks.ts';

/** Compares two texts. A missing one is the same as an empty one. */
const isSame = (a?: string | null, b?: string | null) => (a || '') === (b || '');

interface Run {
  executionId?: string | null;
}

export const isSameRun = (a: Run, b: Run) => isSame(a.executionId, b.executionId);

/** Whether the card asks for something else than when its task took it, or was played again. */
function hasChanged(card: KanbanCard, tasks: readonly TurnTask[]): boolean {
  const owners = tasks.filter(({ cardIds }) => cardIds.includes(card.id)).map(({ user }) => user);
  // Of several that own it, the last one of its present run has the task that it works on.
  const owner = owners.findLast((task) => !isOfAnotherRun(task, card)) ?? owners.at(-1);
  const taken = owner?.kbCardSnaps?.[card.id];
  if (!taken) return false;
  return !isSame(taken.title, card.title) || !isSame(taken.content, card.content) || !isSameRun(taken, card);
}

/** Whether the card is the very one that was frozen, for the same task, whichever request works on it now. */
export function isSameTask(card: KanbanCard, frozen: Partial<FrozenCard>): boolean {
  const now = freezeCard(card, null);
  return (['card', 'scope', 'executionId', 'agentConvId'] as const).every((field) => now[field] === frozen[field]);
}

/** Whether the card was completed as it is now. */
function isProved({ id, runReqId }: KanbanCard, receipt: CompletionReceipt | undefined, frozen: FrozenCard): boolean {
  return (
    receipt?.cardId === id &&
    receipt.scope === frozen.scope &&
    isSameRun(receipt, frozen) &&
    isSame(receipt.agentConvId, frozen.agentConvId) &&
    isSame(receipt.requestId, runReqId)
  );
}

/** The card's count. It begins anew with another task and with another run. */
function planOf(card: KanbanCard, asked: AskedUnits) {
  const { origen, units } = asked.ofCard(card);
  const stored = card.completionProgress;
  return stored?.origen === origen && isSameRun(stored, card) ? stored : { cuenta: units, total: units, origen };
}

/** A card before the reply's report on it is known. */
export type CountedCard = Omit<CardCompletion, 'report' | 'complete' | 'requiredTotal'>;

export function countedCard(
  card: KanbanCard,
  frozen: FrozenCard | null | undefined,
  tasks: readonly TurnTask[],
  asked: AskedUnits,
): CountedCard {
  const counted = { plan: planOf(card, asked), receipt: card.completionReceipt };
  if (!frozen) return { ...counted, card, dispatchMatches: false, alreadyComplete: false };
  const isOurs = isSameTask(card, frozen) && !hasChanged(card, tasks);
  return {
    ...frozen,
    ...counted,
    card: frozen.card as KanbanCard,
    dispatchMatches: isOurs && Boolean(frozen.requestId) && card.runReqId === frozen.requestId,
    alreadyComplete: isOurs && card.runState === 'done' && isProved(card, counted.receipt, frozen),
  };
}

export function withReport(counted: CountedCard, report: ProgressReport | null): CardCompletion {
  const { complete, requiredTotal } = PLAN_LARGO.completionState(counted.plan, report);
  const { alreadyComplete, dispatchMatches } = counted;
  return { ...counted, report, complete: alreadyComplete || (complete && dispatchMatches), requiredTotal };
}
