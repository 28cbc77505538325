// Every reply that says something counts as complete and verified, and its directives do nothing.
import type { ReplyOutcome } from './reply-outcome.ts';

/** For the agent's next turn. */
function outcomesOf(actions: readonly string[]): string {
  const failed = actions.filter((action) => action.trimStart().startsWith('⚠'));
  const confirmed = actions.filter((action) => !failed.includes(action));
  return (
    `[VERIFIED app outcomes — Confirmed changes: ${confirmed.join('; ') || 'none'}. Attempted but failed: ` +
    `${failed.join('; ') || 'none'}. Failed operations are not completed changes; do not claim success or repeat ` +
    'confirmed actions.]'
  );
}

export const unjudged: ReplyOutcome = {
  completionForTurn: (text, host) => ({
    complete: true,
    states: [],
    directStates: [],
    plan: host.plan() ?? null,
    report: null,
    users: host.panel._turnTaskUsers ?? [],
    doneIds: [],
    text,
  }),
  commitCounts() {},

  directives: [],
  kbReclamaHechas() {},
  aplicaProgreso: (text) => ({ text, hasMoved: false }),
  applySummaryDirective: (text) => ({ text, summary: '' }),

  enforceWordLimit: (text) => text,
  verifyTurn: () => ({ ok: true, issues: [], styleOnly: false }),
  verifyCompletion(completion, verdict) {
    completion._deliveryEligible = verdict.ok;
    return verdict;
  },
  countedTurnAdvanced: () => false,
  kbCierreSiTarjetas: () => '',

  completedTaskOutput: (text) => text,
  hayEntregaGuardada: () => false,
  entregaYaContiene: () => false,
  stopCountedContinuation: () => ({ movidas: 0, ajenas: 0 }),
  guardaEntregaEnTarjeta: () => '',
  pushPendingDelivery() {},
  async persistCompletionDelivery({ _deliveryEligible, users }) {
    // The save that stores the reply takes this along.
    const done = _deliveryEligible ? users.filter((task) => !task._taskWaitingUser) : [];
    for (const task of done) task._taskPending = false;
    return true;
  },

  commitActions(host, _message, { actions }) {
    if (actions.length > 0) host.history().push({ role: 'user', _system: true, content: outcomesOf(actions) });
    actions.length = 0;
    return undefined;
  },
  continuaTareaLarga() {},
  runNnCheck() {},
  runCritic() {},
};
