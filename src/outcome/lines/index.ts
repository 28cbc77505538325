// What a reply says of its own task, the line below it, and the turn that follows.
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Lines } from '../reply-outcome.ts';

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

export function createLines(_ports: OutcomePorts, _parts: OutcomeParts): Lines {
  return {
    aplicaProgreso: (text) => ({ text, hasMoved: false }),
    applySummaryDirective: (text) => ({ text, summary: '' }),
    commitActions(host, _message, { actions }) {
      if (actions.length > 0) host.history().push({ role: 'user', _system: true, content: outcomesOf(actions) });
      actions.length = 0;
      return undefined;
    },
    continuaTareaLarga() {},
  };
}
