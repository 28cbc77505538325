import type { Clock } from '../base/clock.ts';
import { isRecord } from '../base/json.ts';
import type { LongPlan, ProgressReport } from './records.ts';
import { entero, limpia } from './values.ts';
import { waits } from './waits.ts';

const TOPE_TITULO = 120;
const TOPE_NOTA = 160;
/** Attempts in a row without progress after which the agent is no longer pushed. */
export const SIN_AVANCE_MAX = 2;
/** The most attempts that claims without actions can add to those. */
const SIN_ACCION_MAX = 3;

/** The blanks in the progress directive as agents are taught it, which a model may copy unfilled. */
const MARCADORES = ['<hechas>', '<total>', '<título>', '<en qué punto estás>', '<done>', '<title>', '<where you are>'];

type Unchecked<Field extends string> = { [Key in Field]?: unknown } | null;
type Proposal = Unchecked<keyof ProgressReport>;
type StoredPlan = LongPlan | null | undefined;

const isAmount = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0;
const isMarker = (value: unknown) => MARCADORES.includes(limpia(value).normalize('NFC').toLowerCase());

export function valido(value: unknown): value is LongPlan {
  return isRecord(value) && typeof value.titulo === 'string' && isAmount(value.hechos) && isAmount(value.total);
}

/** Whether the plan is open. It may advance or have stalled. */
export function enMarcha(plan: StoredPlan): plan is LongPlan & { abierto: true } {
  return valido(plan) && Boolean(plan.abierto);
}

/** Whether the agent is pushed once more. */
export function sigue(plan: StoredPlan): boolean {
  return enMarcha(plan) && entero(plan.sinAvance) < SIN_AVANCE_MAX + Math.min(entero(plan.sinAccion), SIN_ACCION_MAX);
}

export function esperaMs(plan: StoredPlan): number {
  return [waits.push, waits.pushAfterOneMiss][entero(plan?.sinAvance)] ?? waits.pushAfterMoreMisses;
}

export function esPlantilla(proposal?: Proposal): boolean {
  return isMarker(proposal?.titulo) || isMarker(proposal?.nota);
}

/** The plan with title, note and total of a report, which are taken even when its count is not. */
function described(plan: LongPlan, proposal?: Proposal): LongPlan {
  const { titulo, nota, total } = proposal ?? {};
  const next = { ...plan };
  if (typeof titulo === 'string' && !isMarker(titulo)) next.titulo = limpia(titulo, TOPE_TITULO) || plan.titulo;
  if (nota !== undefined && !isMarker(nota)) next.nota = limpia(nota, TOPE_NOTA);
  const reported = entero(total);
  if (reported >= plan.total && reported >= plan.hechos) next.total = reported;
  return next;
}

/**
 * Grants one more attempt for a claim higher than any before, a few times only. Work that is delivered as text runs no
 * actions, so its counter never moves.
 */
function withMargin(plan: LongPlan, claimed: number): LongPlan {
  const rises = claimed > Math.max(entero(plan.pedidoDicho), plan.hechos);
  if (!rises || (plan.total > 0 && claimed > plan.total)) return plan;
  return { ...plan, pedidoDicho: claimed, sinAccion: Math.min(entero(plan.sinAccion) + 1, SIN_ACCION_MAX) };
}

/**
 * Makes plans and moves them. Each function answers a new record, and starts from a default plan when it is given none
 * that is `valido`.
 */
export function createCounter(clock: Pick<Clock, 'now'>) {
  function nuevo(order?: Unchecked<'titulo' | 'total' | 'nota' | 'origen'>): LongPlan {
    const total = entero(order?.total);
    return {
      titulo: limpia(order?.titulo, TOPE_TITULO) || 'tarea larga',
      total,
      hechos: 0,
      nota: limpia(order?.nota, TOPE_NOTA),
      origen: limpia(order?.origen, TOPE_TITULO),
      cuenta: total,
      sinAvance: 0,
      sinAccion: 0,
      pedidoDicho: 0,
      at: clock.now(),
      abierto: true,
    };
  }

  const orDefault = (plan: StoredPlan) => (valido(plan) ? plan : nuevo());

  /** Counts a turn without a report, which is what ends the pushing of a model that never reports. */
  function sinNoticias(stored: StoredPlan): LongPlan {
    const plan = orDefault(stored);
    return { ...plan, sinAvance: entero(plan.sinAvance) + 1, at: clock.now() };
  }

  /**
   * Moves the counter by a report. That is never believed blindly: it counts at most one unit for each real action of
   * its turn.
   */
  function avanza(stored: StoredPlan, proposal?: Proposal, evidence?: Unchecked<'acciones'>): LongPlan {
    const plan = described(orDefault(stored), proposal);
    const acciones = entero(evidence?.acciones);
    const claimed = entero(proposal?.hechos);
    if (acciones === 0) return sinNoticias(withMargin(plan, claimed));
    if (claimed <= plan.hechos) return sinNoticias(plan);

    const end = plan.total || Number.POSITIVE_INFINITY;
    const hechos = Math.min(claimed, plan.hechos + acciones, end);
    const abierto = plan.abierto && hechos < end;
    return {
      ...plan,
      hechos,
      sinAvance: 0,
      avisado: false,
      sinAccion: 0,
      pedidoDicho: hechos,
      at: clock.now(),
      abierto,
    };
  }

  const cierra = (plan: StoredPlan): LongPlan => ({ ...orDefault(plan), abierto: false });

  return { nuevo, avanza, sinNoticias, cierra };
}
