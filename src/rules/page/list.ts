import type { PageContext } from '../../bridge/page/index.ts';
import { storeRules } from '../list.ts';
import type { Rule } from '../records.ts';

/** Filled by `start`. */
export const outside = {} as PageContext;

/** The user's rules, changed in place, then saved. */
export const NONNEG: Rule[] = [];

/** Shows changed rules. A chat that runs without a window has no view to tell. */
let showRules = () => {};

export function onRulesSaved(show: () => void): void {
  showRules = show;
}

export function saveNonNeg(): void {
  storeRules(outside.storage, NONNEG);
  showRules();
}
