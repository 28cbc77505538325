// Whether a turn that left counted work has done any.
import type { ChatMessage } from '../../conversations/records.ts';
import type { CountingPlan, ProgressReport } from '../../plans/records.ts';
import type { TurnCompletion } from '../completion.ts';
import type { OutcomeParts } from '../ports.ts';
import { isCount } from './claims.ts';
import { keeperOf } from './turn-tasks.ts';

interface Count {
  /** The id of its card, or of its task. */
  id: string;
  /** What its highest mark goes by. Each run of a card has its own. */
  key: string;
  keeper: ChatMessage | undefined;
  plan: CountingPlan | null;
  report: ProgressReport | null;
}

/** Moves the mark up, if the report passes it. */
function rises({ key, keeper, plan, report }: Count): boolean {
  if (!keeper || keeper._taskStopped || keeper._taskWaitingOnly || !report) return false;
  const { hechos: done, total } = report;
  const before = keeper._countHighWater?.[key] ?? { done: 0, total: 0 };
  const isHigher = done > before.done && done <= total && total >= Math.max(before.total, plan?.total ?? 0);
  if (!isCount(done) || !isCount(total) || !isHigher) return false;
  keeper._countHighWater = { ...keeper._countHighWater, [key]: { done, total } };
  return true;
}

export function createAdvance(parts: Pick<OutcomeParts, 'tasks'>) {
  return (completion: TurnCompletion): boolean => {
    const { users, states, directStates } = completion;
    const counts: Count[] = [
      ...directStates.map(({ user, plan, report }) => {
        const id = user._taskExecution ?? '';
        return { id, key: id, keeper: user, plan, report };
      }),
      ...states
        .filter(({ dispatchMatches }) => dispatchMatches)
        .map(({ card: { id }, executionId, plan, report }) => {
          const keeper = keeperOf(id, users, parts.tasks);
          return { id, key: `${id}:${executionId ?? ''}`, keeper, plan, report };
        }),
    ];
    const advanced = counts.filter(rises);
    completion._advancedScopes = new Set(advanced.map(({ id }) => id));
    return advanced.length > 0;
  };
}
