// What the agents of a pass have answered.
import { parseJson, recordOf, recordsOf, textOf } from '../../base/json.ts';
import { corta, phrase, WORD_END, WORD_START, wholeWords } from '../../base/prose.ts';
import type { AgentPlan } from '../records.ts';

const WORKERS_MAX = 4;
const REVIEWERS_MAX = 3;
const WHY_MAX = 80;
const OBJECTION_MAX = 200;

export type Verdict = 'BIEN' | 'MAL';

/**
 * Finds the line of a verdict. Models dress it in markdown, and whoever judges the goal was told to begin with that.
 */
const VERDICT_LINE = phrase('^\\P{L}*(?:objetivo (?:no )?cumplido.*)?veredicto[*_]*:');
const verdict = (word: Verdict) => phrase(`veredicto[*_]*:\\P{L}*${word}${WORD_END}`);
const MAL = verdict('MAL');
const BIEN = verdict('BIEN');
const UP_TO_MAL = phrase(`^.*?veredicto[*_]*:\\P{L}*MAL${WORD_END}[\\s*_:;.,—–-]*`);
/** Finds the question's own line, quoted. */
const BOTH_OFFERED = phrase('bien\\P{L}+o\\P{L}+veredicto');

/** What denies the goal: "no todavía", "no, quedan dos", but not "no queda nada", "no errors left" or "no-op". */
const DENIAL = [
  '❌',
  'parcial',
  `(?:(?:aún|todavía) no|no (?:aún|todavía)|not yet)${WORD_END}`,
  'not?[*_]* *(?:[.,;:!|()—–\\n]|- |$)',
].join('|');

const GOAL = phrase(`objetivo cumplido${WORD_END}(?![^\\p{L}\\p{N}.\\n]*(?:${DENIAL}))`, 'g');
const CLAUSE_END = phrase(`[.,:;!?()—–→|·\\n]| - |${WORD_START}(?:así que|so)${WORD_END}`);
/** Finds what only speaks of the goal: "aún no puedo decir …", "lo que falta para …", "the next pass can say …". */
const ONLY_NAMED = wholeWords(
  "no|not|nunca|never|aún|todavía|yet|falta|faltan|para|cuando|si|hasta|próxima|when|if|until|next|texto|\\p{L}+n['’]t|cannot",
);

/** What limits the goal to one pass or day, anywhere in its sentence: "por hoy", "en esta pasada". */
const FOR_NOW = wholeWords(
  'hoy|(?:por|de) (?:ahora|el momento|momento)|próxim[oa]|provisional(?:mente)?|pasada actual|' +
    '(?:esta|este) (?:pasada|vuelta|ronda|vez|ejecución|iteración|ciclo|mañana|tarde|noche|semana|mes)|' +
    'for (?:now|today)|this (?:pass|run|round|cycle)|so far',
);
const SENTENCE_END = /[.!?](?=\s|$)|\n/;
/** Finds a promise to go on, which only an agent makes whose loop is not over. An offer is none. */
const GOES_ON = wholeWords(
  '(?<!\\b(?:no|ni|nunca|tampoco|si quieres,?) )(?:' +
    '(?:segui|continua|volve|retoma|vigila|revisa|mira|comproba)(?:ré|remos)|sigo|seguimos|continúo|' +
    'voy a (?:seguir|continuar|volver)|vuelvo (?:a \\p{L}+ )?(?:en|dentro|mañana|luego)|' +
    '(?:quedo|estaré) (?:atent[oa]|pendiente|a la espera))|' +
    "(?:I['’]ll|I will|we['’]ll|we will) (?:keep \\p{L}+ing|continue|resume|check again|go on)",
);

function countOf(value: unknown, max: number): number {
  const count = Number.parseInt(String(value), 10) || 1;
  return Math.min(Math.max(count, 1), max);
}

/** The team in a reply. One worker and one reviewer when it cannot be read. */
export function agentPlanIn(text: string): AgentPlan {
  const found = text.match(/\{[^{}]*"workers"[^}]*\}/g) ?? [];
  // The form that was asked for may be quoted first, and is no JSON.
  const [plan] = recordsOf(found.map(parseJson));
  const { workers, reviewers, why } = recordOf(plan);
  return {
    workers: countOf(workers, WORKERS_MAX),
    reviewers: countOf(reviewers, REVIEWERS_MAX),
    why: corta(textOf(why), WHY_MAX),
  };
}

/** The verdict in a reply. One within a sentence is none, and a rejection outweighs an approval. */
export function verdictIn(text: string): Verdict | undefined {
  const told = text.split('\n').filter((line) => VERDICT_LINE.test(line) && !BOTH_OFFERED.test(line));
  if (told.some((line) => MAL.test(line))) return 'MAL';
  return told.some((line) => BIEN.test(line)) ? 'BIEN' : undefined;
}

/** What a reviewer finds wrong: behind the verdict, or else around it. */
export function objectionIn(text: string): string {
  const lines = text.split('\n').map((line) => line.trim());
  const isVerdict = (line: string) => VERDICT_LINE.test(line);
  const named = lines.filter((line) => isVerdict(line) && MAL.test(line)).map((line) => line.replace(UP_TO_MAL, ''));
  const said = named.some((line) => line !== '') ? named : lines.filter((line) => !isVerdict(line));
  const words = said.join(' ').split(/\s+/).filter(Boolean).join(' ');
  return corta(words.replace(/[*_]+$/, ''), OBJECTION_MAX);
}

/**
 * Whether a reply says that the goal is reached, wherever that stands. Not when its own clause denies it or only speaks
 * of it, when its sentence limits it, or when the agent means to go on.
 */
export const isGoalReached = (text: string): boolean =>
  !GOES_ON.test(text) &&
  [...text.matchAll(GOAL)].some(({ index }) => {
    const before = text.slice(0, index);
    const clause = before.split(CLAUSE_END).at(-1) ?? '';
    const sentence = (before.split(SENTENCE_END).at(-1) ?? '') + text.slice(index).split(SENTENCE_END, 1);
    return !ONLY_NAMED.test(clause) && !FOR_NOW.test(sentence);
  });

/** What all reviewers together say. There is one verdict for each. */
export function reviewSummary(verdicts: readonly (Verdict | undefined)[]): string {
  const count = (wanted?: Verdict) => verdicts.filter((one) => one === wanted).length;
  const leading = (['MAL', 'BIEN'] as const).find((one) => count(one) > 0);
  const summary = `${leading ?? 'SIN VEREDICTO'} (${leading ? count(leading) : 0}/${verdicts.length})`;
  return count() > 0 ? `${summary} · ${count()} sin veredicto` : summary;
}
