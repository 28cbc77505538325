import type { GrokUsage } from '../../../../../accounts/records.ts';
import { type Fields, isRecord, recordOf, textOf } from '../../../../../base/json.ts';

const PERIODS: unknown[] = ['USAGE_PERIOD_TYPE_WEEKLY', 'USAGE_PERIOD_TYPE_MONTHLY'];

const isDate = (value: unknown): value is string => typeof value === 'string' && !Number.isNaN(Date.parse(value));

/** The value as a number; NaN for anything but a finite one, which neither counts nor compares. */
const finite = (value: unknown): number => (Number.isFinite(value) ? (value as number) : Number.NaN);

/** The cents of an amount, which is a number, or a record that holds it. */
const centValue = (value: unknown): number => finite(isRecord(value) ? value.val : value);

function percentOf({ creditUsagePercent, isUnifiedBillingUser, currentPeriod, monthlyLimit, used }: Fields): number {
  if (creditUsagePercent !== undefined) return finite(creditUsagePercent);
  // Such a user's answer leaves out a zero.
  if (isUnifiedBillingUser === true && PERIODS.includes(recordOf(currentPeriod).type)) return 0;
  const isOfMonth = currentPeriod === undefined && centValue(monthlyLimit) > 0;
  return isOfMonth ? (centValue(used) / centValue(monthlyLimit)) * 100 : Number.NaN;
}

/** When the period ends. Empty when the answer names no such time, or contradicts itself. */
function periodEndOf({ currentPeriod, billingPeriodEnd }: Fields): string {
  const { type, end } = recordOf(currentPeriod);
  const isKnown = type === undefined ? currentPeriod === undefined || end !== undefined : PERIODS.includes(type);
  const ends = [end, billingPeriodEnd].filter((date) => date !== undefined);
  return isKnown && ends.every(isDate) ? textOf(ends[0]) : '';
}

/** The usage in the CLI's answer. A missing figure is never read as nothing used. */
export function parseBillingResult(answer: unknown): GrokUsage {
  const { result } = recordOf(answer);
  const { subscriptionTier, subscription_tier, config } = isRecord(result) ? result : recordOf(answer);
  const percent = percentOf(recordOf(config));
  const periodEnd = periodEndOf(recordOf(config));
  if (!periodEnd || !(percent >= 0)) return { available: false };
  const usedPercent = Math.min(percent, 100);
  const tier = textOf(subscriptionTier).trim() || textOf(subscription_tier).trim();
  return { available: true, usedPercent, remainingPercent: 100 - usedPercent, tier, periodEnd };
}
