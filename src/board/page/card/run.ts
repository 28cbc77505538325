import { kbFaseTitulo } from '../../live/phase.ts';
import type { CardPhase, KanbanCard } from '../../records.ts';

/** The sign in the corner of a card: how its work stands. */
export interface RunMark {
  look: 'done' | 'dot' | 'wait' | 'pending';
  title: string;
  /** The card waits, and neither for the user's answer nor for its agent's turn, which the card says in words too. */
  isStuck?: boolean;
}

/** The sign of a card. The column, not the run state, says whether a card is done. */
export function runMarkOf(card: KanbanCard, isDone: boolean, phase: CardPhase, now: number): RunMark | null {
  if (isDone) return { look: 'done', title: 'Done' };
  if (phase.fase === 'ninguna' && card.runState !== 'running') return null;
  const title = kbFaseTitulo(phase, now);
  if (phase.fase === 'trabaja') return { look: 'dot', title };
  if (phase.fase === 'espera')
    return { look: 'wait', title, isStuck: phase.motivo !== 'tuya' && phase.motivo !== 'turno' };
  return { look: 'pending', title };
}

/** The delay with which an animation of this period stands at the same point as all others, whenever they began. */
export const pulsePhase = (period: number, now: number): string => `-${now % period}ms`;
