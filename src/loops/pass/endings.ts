// How a pass ends, and what its loop keeps of it.
import { APP_NAME } from '../../base/product.ts';
import { corta } from '../../base/prose.ts';
import { limpiaColaAbierta } from '../../outcome/marks.ts';
import { visible } from '../../outcome/visible.ts';
import type { TurnAnswer } from '../../turns/records.ts';
import { hasRealContent } from '../../turns/runner/replies/reply-text.ts';
import type { Loop, LoopRun } from '../records.ts';
import { isGoalReached } from './answers.ts';

const RESULT_MAX = 300;
const GOAL_NOTE_MAX = 120;
const RUN_NOTE_MAX = 160;
const RUNS_KEPT = 8;

const WATCHING = 'vigilando (sin disparo — 0 tokens)';
const NO_REPLY = 'El modelo no devolvió respuesta';
const REJECTED = 'Rechazado en la revisión';
const CUT = `se cortó la pasada (cierre o reinicio de ${APP_NAME})`;

export interface Ending extends Pick<LoopRun, 'state' | 'note'> {
  changes: Partial<Pick<Loop, 'enabled' | 'lastResult' | 'lastError' | 'lastReview' | '_fails'>>;
  /** The loop has reached its goal. */
  isGoal?: true;
  /** The reviewers said no, and nobody has put it right. */
  isRejected?: true;
  /** Web mode: the pass has failed when this cannot be stored. */
  mustBeStored?: true;
}

/** The pass as far as its review has brought it. */
export interface Reviewed {
  text: string;
  summary?: string;
}

/** The reviewers said no, and nobody has put it right. */
export interface Rejection {
  summary: string;
  /** What the reviewers find wrong. */
  objections: string[];
  /** Why the work stands as it was. */
  unmended: string;
}

const failsAfter = ({ _fails = 0 }: Loop, error: string) => (error ? _fails + 1 : 0);

export const watched = (error = ''): Ending => ({
  state: 'vigilando',
  note: 'sin disparo (0 tokens)',
  changes: { lastResult: WATCHING, lastError: error },
  mustBeStored: true,
});

/** How a pass ends that was stopped from outside the loop, which is no failure of its own. */
export const interrupted = (note: string): Ending => ({
  state: 'interrumpida',
  note,
  changes: { lastError: '', _fails: 0 },
  mustBeStored: true,
});

/**
 * The text as the loop may keep it. Behind a fence that never closes a directive passes for code, and the loop's file
 * would hold what it carries.
 */
const shown = (text: string) => limpiaColaAbierta(visible(text));

function rejectionText({ objections, unmended }: Rejection): string {
  const why = [...new Set(objections.map(shown))].filter(Boolean).join(' · ');
  return [why ? `${REJECTED}: ${why}` : REJECTED, unmended].map((text) => text.replace(/\.$/, '')).join('. ');
}

/** How a pass ends that was rejected. What the agent says of its work comes after what is wrong with it. */
export function rejected(loop: Loop, work: string, rejection: Rejection): Ending {
  const lastError = rejectionText(rejection);
  return {
    state: 'error',
    note: lastError,
    changes: {
      lastError,
      lastResult: `⚠ ${lastError}. Su agente decía: ${corta(shown(work), RESULT_MAX)}`,
      lastReview: rejection.summary,
      _fails: failsAfter(loop, lastError),
    },
    isRejected: true,
  };
}

/**
 * How a pass ends that was cut while it was put right. The next one begins anew, but until then the work stands as it
 * was rejected.
 */
export function cutWhileMended(rejection: Rejection): Ending {
  const lastError = rejectionText(rejection);
  const ending = interrupted(lastError);
  return { ...ending, changes: { ...ending.changes, lastError, lastReview: rejection.summary }, isRejected: true };
}

export const unjudged = (loop: Loop, lastReview: string): Ending => {
  const lastError = 'la revisión no devolvió veredicto';
  return {
    state: 'error',
    note: 'ningún revisor devolvió veredicto — la pasada queda sin validar',
    changes: { lastError, lastReview, _fails: failsAfter(loop, lastError) },
    mustBeStored: true,
  };
};

export const failed = (loop: Loop, error: string): Ending => ({
  state: 'error',
  note: error,
  changes: { lastError: error, _fails: failsAfter(loop, error) },
});

/**
 * How a pass ends that nothing cut. An edit that waits may have changed the criterion, so the goal is left to the next.
 */
export function ended(loop: Loop, work: TurnAnswer, { text, summary }: Reviewed): Ending {
  if (!work.ok) return failed(loop, work.error || 'failed');
  if (work.aborted) {
    return { state: 'interrumpida', note: CUT, changes: { _fails: failsAfter(loop, loop.lastError) } };
  }
  const said = shown(text);
  const kept = { lastResult: corta(said, RESULT_MAX), ...(summary && { lastReview: summary }) };
  if (loop.stopWhen && !loop._pendingEdit && isGoalReached(said)) {
    return {
      state: 'ok',
      note: `OBJETIVO CUMPLIDO — bucle detenido: ${corta(said, GOAL_NOTE_MAX)}`,
      changes: { ...kept, enabled: false, lastError: '', _fails: 0 },
      isGoal: true,
      mustBeStored: true,
    };
  }
  const lastError = hasRealContent(said) ? '' : NO_REPLY;
  return {
    state: lastError ? 'vacía' : 'ok',
    note: said || '(sin texto)',
    changes: { ...kept, lastError, _fails: failsAfter(loop, lastError) },
  };
}

/** The passes that the loop keeps, with this one, newest first. */
export function withRun(runs: readonly LoopRun[] = [], { note, ...run }: LoopRun): LoopRun[] {
  const shortNote = corta(note.replace(/\s+/g, ' ').trim(), RUN_NOTE_MAX);
  return [{ ...run, note: shortNote }, ...runs].slice(0, RUNS_KEPT);
}
