// Whether what a reply says is true, and as the user's rules want it.
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { OutcomePorts } from '../ports.ts';
import type { Checks } from '../reply-outcome.ts';
import { nnDeterministicViolation } from './rule-breach.ts';
import { criticPrompt, rulesPrompt, sanitizeCritic, shownBreach, subtaskUnusable } from './small-model.ts';
import { verdictOn } from './verdict.ts';
import { enforceWordLimit } from './word-limits.ts';

const RULES_MS = 4000;
const CRITIC_MS = 5000;

export function createChecks({ rules, runSubtask }: OutcomePorts): Checks {
  /** The rules that hold. Those that cannot be read are not checked: the reply counts all the same. */
  const active = (owners?: readonly string[]) => attempt(() => rules.active(owners)) ?? [];

  /** `tell` gets a verdict worth telling, perhaps many turns later. */
  function ask(job: 'nncheck' | 'critic', prompt: string, timeoutMs: number, tell: (verdict: string) => void): void {
    void attemptAsync(async () => {
      const verdict = await runSubtask(job, prompt, timeoutMs);
      if (verdict && !subtaskUnusable(verdict)) tell(verdict);
    });
  }

  return {
    enforceWordLimit: (text, asked, owners) => enforceWordLimit(text, asked, active(owners)),
    verifyTurn: (text, evidence, asked, owners) => verdictOn(text, evidence, asked, active(owners)),

    runNnCheck(host, message, text, asked) {
      const own = active();
      if (own.length === 0) return;
      const breach = nnDeterministicViolation(own, text, asked);
      if (breach) host.warn(message, breach);
      else ask('nncheck', rulesPrompt(own, text), RULES_MS, (verdict) => host.warn(message, shownBreach(verdict)));
    },

    runCritic(host, message, text, asked, actions) {
      ask('critic', criticPrompt(text, asked, actions), CRITIC_MS, (verdict) => {
        const doubt = sanitizeCritic(verdict);
        if (doubt) host.doubt(message, doubt);
      });
    },
  };
}
