// Whether the reply claims only what was really done. Nothing but clear cases counts against it.
import { acknowledgment } from '../acknowledgment.ts';
import { isUnconfirmed } from '../line-text.ts';
import { PROMISES_MORE } from '../repairs.ts';
import type { Verdict } from '../reply-outcome.ts';
import { type Evidence, falseClaims } from './claims.ts';
import { promisesLater } from './promises.ts';
import { BREAKS_RULE, nnDeterministicViolation } from './rules.ts';

export function verdictOn(text: string, evidence: Evidence, asked: string, rules: readonly string[]): Verdict {
  const issues: string[] = [];
  if ([...evidence.actions, ...evidence.appActions].some(isUnconfirmed)) {
    issues.push('The requested ZUV delivery is not confirmed; this task remains pending.');
  }
  issues.push(...falseClaims(text, evidence));
  const promises: string[] = [];
  if (promisesLater(text)) {
    promises.push(
      `${PROMISES_MORE} (a monitor/notification that cannot exist in this environment) instead of finishing the pending ` +
        'work this turn',
    );
  }
  if (acknowledgment(text, asked)) {
    promises.push(`${PROMISES_MORE} instead of performing the explicitly requested work`);
  }
  // Work that has to go on does so first: the rules are for the reply that ends it.
  const breach = promises.length === 0 && nnDeterministicViolation(rules, text, asked);
  issues.push(...(breach ? [BREAKS_RULE + breach] : promises));
  const styleOnly = issues.length > 0 && issues.every((issue) => issue.startsWith(BREAKS_RULE));
  return { ok: issues.length === 0, issues, styleOnly };
}
