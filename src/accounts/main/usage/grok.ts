import { recordOf } from '../../../base/json.ts';
import type { GrokUsage } from '../../records.ts';

const isPercent = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 100;

/** The usage in an answer. Figures that do not agree with each other are not shown at all. */
export function normalizeGrokUsage(answer: unknown): GrokUsage {
  const { available, usedPercent, remainingPercent, tier, periodEnd } = recordOf(answer);
  const isSound =
    available === true &&
    isPercent(usedPercent) &&
    isPercent(remainingPercent) &&
    Math.abs(usedPercent + remainingPercent - 100) <= 1e-9 &&
    typeof tier === 'string' &&
    typeof periodEnd === 'string' &&
    !Number.isNaN(Date.parse(periodEnd));
  return isSound ? { available, usedPercent, remainingPercent, tier, periodEnd } : { available: false };
}
