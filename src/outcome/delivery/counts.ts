// What a reply reports of counted work, kept for the turns that go on with it.
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CountingPlan, ProgressReport } from '../../plans/records.ts';
import type { CardCompletion, TurnCompletion } from '../completion.ts';

function isUsable(report: ProgressReport | null): report is ProgressReport {
  const { hechos, total } = report ?? { hechos: -1, total: 0 };
  return Number.isSafeInteger(hechos) && Number.isSafeInteger(total) && hechos >= 0 && total > 0 && hechos <= total;
}

const counted = <Plan extends CountingPlan>(plan: Plan, report: ProgressReport): Plan => ({
  ...plan,
  total: Math.max(plan.total, report.total),
  completionReport: report,
});

/** `holds`: the turn may still say something of the card. */
export function keepCounts(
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
