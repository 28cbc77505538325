// The second stage: whether the reply counts.
import type { ChatMessage } from '../../../conversations/records.ts';
import { hasFailed } from '../../../outcome/line-text.ts';
import { PROMISES_MORE } from '../../../outcome/repairs.ts';
import type { Verdict } from '../../../outcome/reply-outcome.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { Parts } from '../parts.ts';
import { asksToGoOn } from './repair-gate.ts';
import type { JudgedReply, Reply } from './reply.ts';
import { isTruncatedReply, lastUserText } from './reply-text.ts';
import { turnsOfTasks } from './task-turns.ts';

const COUNTS: Verdict = { ok: true, styleOnly: false, issues: [] };
const CUT: Verdict = {
  ok: false,
  styleOnly: false,
  issues: [`the reply was CUT mid-response by the provider (connection closed) — ${PROMISES_MORE}`],
  _trunc: true,
};
const EMPTY: Verdict = {
  ok: false,
  styleOnly: false,
  issues: ['the reply contained no actual answer (only a symbol or nothing at all)'],
  _emptyOnly: true,
};
const UNKNOWN_OUTCOME =
  'A prior app directive has an unknown outcome. Inspect its current result before continuing; the matching action was ' +
  'not replayed and is not confirmed complete.';

/** Whether the message shows that its agent has worked, be it by directives alone. */
const tellsOfWork = ({ toolActions, appActions }: ChatMessage): boolean =>
  Boolean(toolActions?.length || appActions?.some((action) => !hasFailed(action)));

export function createJudging({ outcome, repairs }: Parts) {
  function verdictOn({ host, answer, text, saysNothing, appActions }: Reply): Verdict {
    if (saysNothing) return EMPTY;
    if (isTruncatedReply(text)) return CUT;
    const before = turnsOfTasks(host);
    const done = before.flatMap((message) => message.appActions ?? []).filter((action) => !hasFailed(action));
    const evidence = {
      goesOn: PLAN_LARGO.enMarcha(host.plan()),
      hasWorked: host.history().some(tellsOfWork),
      actions: [...before.flatMap(({ toolActions }) => toolActions ?? []), ...answer.actions],
      // What failed then may have been done since.
      appActions: [...new Set([...appActions, ...done])],
    };
    return outcome.verifyTurn(text, evidence, lastUserText(host.history()), host.panel._ownerRules);
  }

  /** Has an action that may have happened looked for, and never repeated, whatever else is wrong with the reply. */
  function withUnknownOutcomes(verdict: Verdict, unresolved: readonly string[] = []): Verdict {
    if (unresolved.length === 0) return verdict;
    const issues = [UNKNOWN_OUTCOME, ...verdict.issues];
    return { ...verdict, ok: false, styleOnly: false, _countPending: true, issues };
  }

  return function judge(reply: Reply): JudgedReply {
    const { host, completion, actions } = reply;
    const { _directiveUnresolved: unresolved } = host.panel;
    if (reply.readsOn && !unresolved?.length) {
      outcome.commitCounts(completion, host);
      const verdict = verdictOn(reply);
      // It does go on later.
      return { ...reply, verdict: asksToGoOn(verdict) ? COUNTS : verdict, hasAdvanced: false };
    }
    const honest = withUnknownOutcomes(verdictOn(reply), unresolved);
    const verdict = outcome.verifyCompletion(completion, honest, reply);
    // Asked only here, because asking moves the marks.
    const hasAdvanced = verdict._countPending === true && outcome.countedTurnAdvanced(completion);
    if (hasAdvanced) repairs.resetRepairs(host.keys().repairs);
    return { ...reply, verdict, hasAdvanced, appActions: [...new Set([...reply.appActions, ...actions])] };
  };
}
