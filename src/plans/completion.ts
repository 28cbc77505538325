import type { CountingPlan, LongPlan, ProgressReport } from './records.ts';
import { entero } from './values.ts';

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const wholeOrZero = (value: unknown) => (isWhole(value) ? value : 0);

/**
 * Whether a counted task is complete. It does not wait for the counter, because one batch command may finish many
 * units; but no report can shrink what the user asked for, nor invent a count for a task that has none.
 */
export function completionState(
  plan: Partial<CountingPlan & Pick<LongPlan, 'hechos'>> | null | undefined,
  proposal?: Partial<ProgressReport> | null,
): { complete: boolean; requiredTotal: number } {
  const base = Math.max(wholeOrZero(plan?.cuenta), wholeOrZero(plan?.total));
  if (!plan || base === 0) return { complete: true, requiredTotal: 0 };

  const requiredTotal = Math.max(base, wholeOrZero(proposal?.total));
  const { hechos, total } = proposal ?? plan.completionReport ?? {};
  const complete =
    isWhole(hechos) && isWhole(total) && hechos >= requiredTotal && hechos <= total && hechos >= entero(plan.hechos);
  return { complete, requiredTotal };
}
