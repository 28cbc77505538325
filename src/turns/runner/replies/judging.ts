// The second stage: whether the reply counts.
import type { ChatMessage } from '../../../conversations/records.ts';
import type { TaskKey } from '../../../conversations/task-fields.ts';
import { hasFailed } from '../../../outcome/line-text.ts';
import { PROMISES_MORE } from '../../../outcome/repairs.ts';
import type { Verdict } from '../../../outcome/reply-outcome.ts';
import { drives, isNamed } from '../../../outcome/tasks/kinds.ts';
import type { Parts } from '../parts.ts';
import type { JudgedReply, Reply } from './reply.ts';
import { isTruncatedReply, lastUserText } from './reply-text.ts';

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

/** What the turn that began with this message works on; nothing for one that began none. */
function worksOn({ _worksOn, _taskExecution, _duenos = [], _respondeA = [] }: ChatMessage): TaskKey[] | undefined {
  return _worksOn ?? (_taskExecution ? [_taskExecution, ..._duenos, ..._respondeA] : undefined);
}

/**
 * What the turns of these tasks have left. An agent that was cut, or is asked again for its task, is told to repeat
 * nothing of what it has done for it, and what it did meanwhile for others is no proof.
 */
function turnsOn(tasks: readonly ChatMessage[], history: readonly ChatMessage[]): readonly ChatMessage[] {
  if (tasks.length === 0) return history.slice(Math.max(history.findLastIndex(drives), 0));
  let isOwn = false;
  return history.filter((message) => {
    const wasOwn = isOwn;
    const keys = worksOn(message);
    if (keys) isOwn = tasks.some((task) => isNamed(task, keys));
    return wasOwn;
  });
}

export function createJudging(parts: Parts) {
  function verdictOn({ host, answer, text, saysNothing, appActions }: Reply): Verdict {
    if (saysNothing) return EMPTY;
    if (isTruncatedReply(text)) return CUT;
    const history = host.history();
    const before = turnsOn(host.panel._turnTaskUsers ?? [], history);
    const done = before.flatMap((message) => message.appActions ?? []).filter((action) => !hasFailed(action));
    const evidence = {
      actions: [...before.flatMap(({ toolActions }) => toolActions ?? []), ...answer.actions],
      // What failed then may have been done since.
      appActions: [...new Set([...appActions, ...done])],
    };
    return parts.outcome.verifyTurn(text, evidence, lastUserText(history), host.panel._ownerRules);
  }

  /** Has an action that may have happened looked for, and never repeated, whatever else is wrong with the reply. */
  function withUnknownOutcomes(verdict: Verdict, unresolved: readonly string[] = []): Verdict {
    if (unresolved.length === 0) return verdict;
    const issues = [UNKNOWN_OUTCOME, ...verdict.issues];
    return { ...verdict, ok: false, styleOnly: false, _countPending: true, issues };
  }

  return function judge(reply: Reply): JudgedReply {
    const { host, completion, actions } = reply;
    const honest = withUnknownOutcomes(verdictOn(reply), host.panel._directiveUnresolved);
    const verdict = parts.outcome.verifyCompletion(completion, honest, reply);
    // Asked only here, because asking moves the marks.
    const hasAdvanced = verdict._countPending === true && parts.outcome.countedTurnAdvanced(completion);
    if (hasAdvanced) parts.repairs.resetRepairs(host.keys().repairs);
    return { ...reply, verdict, hasAdvanced, appActions: [...new Set([...reply.appActions, ...actions])] };
  };
}
