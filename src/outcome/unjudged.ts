// Every reply counts as complete and verified, and its directives do nothing.
import type { Completions } from './completion.ts';
import type { ReplyOutcome } from './reply-outcome.ts';

export const unjudged: ReplyOutcome & Completions = {
  isJudged: false,
  completionForTurn: (text, { panel }) => ({
    complete: true,
    states: [],
    directStates: [],
    plan: null,
    report: null,
    users: panel._turnTaskUsers ?? [],
    doneIds: [],
    text,
  }),
  commitCounts() {},
};
