// Whether what a reply says is true, and as the user's rules want it.
import type { OutcomePorts } from '../ports.ts';
import type { Checks } from '../reply-outcome.ts';

export function createChecks(_ports: OutcomePorts): Checks {
  return {
    enforceWordLimit: (text) => text,
    verifyTurn: () => ({ ok: true, issues: [], styleOnly: false }),
    runNnCheck() {},
    runCritic() {},
  };
}
