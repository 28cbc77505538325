// Whether what a reply says is true, and as the user's rules want it. What cannot be measured, a cheap model is asked about
// while the chat already shows the reply.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { beginningOf, phrase, WORD_END } from '../../base/prose.ts';
import { marcasFuera } from '../marks.ts';
import type { OutcomePorts } from '../ports.ts';
import type { Checks } from '../reply-outcome.ts';
import { breachInWords, nnDeterministicViolation } from './rules.ts';
import { verdictOn } from './verdict.ts';

const REPLY_MAX = 2000;
const ASKED_MAX = 1000;
const SHOWN_MAX = 90;

const RULES_MS = 4000;
const CRITIC_MS = 5000;

/**
 * An answer that is no verdict: "none", or the notice of a limit in its place. A verdict may speak of a limit further
 * on.
 */
const UNUSABLE = phrase(
  `^["'\`]?\\s*(?:none|you['’]?ve (?:hit|reached)|hit your|(?:usage|weekly|token|session|rate).?limit|limit reached)${WORD_END}`,
);

function subtaskUnusable(verdict: string): boolean {
  const text = verdict.trim();
  return !text || UNUSABLE.test(text);
}

function rulesPrompt(rules: readonly string[], text: string): string {
  const list = rules.map((rule, index) => `${index + 1}. ${rule.trim()}`).join('\n');
  return [
    `These are non-negotiable rules the assistant reply MUST obey:\n${list}`,
    `ASSISTANT REPLY:\n${text.slice(0, REPLY_MAX)}`,
    'Name in a few words the FIRST rule the reply clearly violates, or reply exactly NONE.',
  ].join('\n\n');
}

const shownBreach = (verdict: string) => verdict.trim().slice(0, SHOWN_MAX);

function criticPrompt(text: string, asked: string, actions: readonly string[]): string {
  return [
    "You are a terse, high-precision critic of an AI coding agent's reply. Flag only what you are highly confident of: " +
      "(1) a risky assumption about the user's task that the agent made without saying so, or (2) a claim that is likely " +
      'hallucinated or unverified: a file, function or API that may not exist, or a claim that something is done or works ' +
      'that the verified application actions below do not back. When you are uncertain, or the reply is fine, reply ' +
      'exactly "NONE". Otherwise name the single most important issue in 12 words or fewer.',
    `USER TASK:\n${asked.slice(0, ASKED_MAX) || '(unknown)'}`,
    `VERIFIED APP ACTIONS (ground truth of what really happened):\n${actions.join('; ').trim() || 'NONE'}`,
    `ASSISTANT REPLY:\n${text.slice(0, REPLY_MAX)}`,
  ].join('\n\n');
}

/** The critic's words as the user gets them, without the marks of a directive that it may have repeated. */
const sanitizeCritic = (verdict: string) => beginningOf(marcasFuera(verdict.replace(/\s/g, ' ')), SHOWN_MAX);

export function createChecks({ rules, runSubtask }: OutcomePorts): Checks {
  /** The rules that hold. Those that cannot be read are not checked: the reply counts all the same. */
  const active = (owners?: readonly string[]) => attempt(() => rules.active(owners)) ?? [];

  /** Asks a cheap model. `tell` gets a verdict worth telling, perhaps many turns later. */
  function ask(job: 'nncheck' | 'critic', prompt: string, timeoutMs: number, tell: (verdict: string) => void): void {
    void attemptAsync(async () => {
      const verdict = await runSubtask(job, prompt, timeoutMs);
      if (verdict && !subtaskUnusable(verdict)) tell(verdict);
    });
  }

  return {
    verifyTurn: (text, evidence, asked, owners) => verdictOn(text, evidence, asked, active(owners)),

    runNnCheck(host, message, text, asked) {
      const own = active();
      if (own.length === 0) return;
      const breach = nnDeterministicViolation(own, text, asked);
      if (breach) host.warn(message, breachInWords(breach));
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
