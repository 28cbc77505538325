// What of the turn's counted work is done.
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Counting } from '../reply-outcome.ts';

export function createCounting(_ports: OutcomePorts, _parts: OutcomeParts): Counting {
  return {
    completionForTurn: (text, host) => ({
      complete: true,
      states: [],
      directStates: [],
      plan: host.plan() ?? null,
      report: null,
      users: host.panel._turnTaskUsers ?? [],
      doneIds: [],
      doneText: text,
      text,
    }),
    countedTurnAdvanced: () => false,
    stopCountedContinuation: () => ({ movidas: 0, ajenas: 0 }),
    completionReportContext: () => '',
  };
}
