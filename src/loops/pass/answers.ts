// What the agents of a pass have answered.
import { parseJson, recordOf, textOf } from '../../base/json.ts';
import { phrase, WORD_END } from '../../base/prose.ts';
import type { AgentPlan } from '../records.ts';

const WORKERS_MAX = 4;
const REVIEWERS_MAX = 3;
const WHY_MAX = 80;

export type Verdict = 'BIEN' | 'MAL';

const VERDICT_LINE = phrase('^veredicto:');
const verdict = (word: Verdict) => phrase(`veredicto:\\s*${word}${WORD_END}`);
const MAL = verdict('MAL');
const BIEN = verdict('BIEN');

function countOf(value: unknown, max: number): number {
  const count = Number.parseInt(String(value), 10) || 1;
  return Math.min(Math.max(count, 1), max);
}

/** One worker and one reviewer when it cannot be read. */
export function agentPlanIn(text: string): AgentPlan {
  const [json] = /\{[^{}]*"workers"[^}]*\}/.exec(text) ?? [];
  const { workers, reviewers, why } = recordOf(parseJson(json));
  return {
    workers: countOf(workers, WORKERS_MAX),
    reviewers: countOf(reviewers, REVIEWERS_MAX),
    why: textOf(why).slice(0, WHY_MAX),
  };
}

/** A verdict within a sentence is none, and a rejection outweighs an approval. */
export function verdictIn(text: string): Verdict | undefined {
  const lines = text.split('\n').map((line) => line.trim());
  const told = lines.filter((line) => VERDICT_LINE.test(line));
  if (told.some((line) => MAL.test(line))) return 'MAL';
  return told.some((line) => BIEN.test(line)) ? 'BIEN' : undefined;
}

/** One entry for each reviewer. */
export function reviewSummary(verdicts: readonly (Verdict | undefined)[]): string {
  const count = (wanted?: Verdict) => verdicts.filter((one) => one === wanted).length;
  const leading = (['MAL', 'BIEN'] as const).find((one) => count(one) > 0);
  const summary = `${leading ?? 'SIN VEREDICTO'} (${leading ? count(leading) : 0}/${verdicts.length})`;
  return count() > 0 ? `${summary} · ${count()} sin veredicto` : summary;
}
