import type { PageContext } from '../../bridge/page/index.ts';
import { storeRules } from '../list.ts';
import type { Rule } from '../records.ts';

/** Filled by `start`. */
export const outside = {} as PageContext;

/** The user's rules, changed in place, then saved. */
export const NONNEG: Rule[] = [];

/** Shows changed rules. A chat that runs without a window has no view to tell. */
let showRules = (_isStored: boolean) => {};

export function onRulesSaved(show: (isStored: boolean) => void): void {
  showRules = show;
}

/** False when the rules could not be stored. */
export function saveNonNeg(): boolean {
  const isStored = storeRules(outside.storage, NONNEG);
  showRules(isStored);
  return isStored;
}
