// What the task of a turn that begins makes of the chat's long plan.
import { phrase, WORD_END } from '../../../base/prose.ts';
import { originOf, unitsOfCard } from '../../../outcome/counting/asked-units.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { LongPlan } from '../../../plans/records.ts';

const GOES_ON = phrase(`^¡?(?:sigue|contin[uú]a|continue|go on|adelante|dale)${WORD_END}`);

export interface Task {
  text: string;
  /** The card, when the text is its task message. */
  card: { id: string; title: string; body: string } | null;
  /** The execution of that card, as the turn took it. */
  executionId?: string | null;
  /** An earlier task of the turn opened the plan, and this one only goes on with it, answers it or adds to it. */
  goesOn?: boolean;
  /** A hidden note drives the turn, or it is one that was left: the user has not given the task again. */
  isNudged: boolean;
}

/** What the task counts. A card is judged by its own words, never by those around them in its message. */
function objectiveOf({ text, card }: Task): { total: number } | null {
  if (!card) return PLAN_LARGO.objetivoContable(text);
  const total = unitsOfCard(card.title, card.body);
  return total > 0 ? { total } : null;
}

/**
 * Opens a plan again that a stop or another task has closed, from its count on, when the user takes its task up again.
 */
function resumed(plan: LongPlan, { isNudged }: Task): LongPlan {
  const { enMarcha, completionState } = PLAN_LARGO;
  const rests = !enMarcha(plan) && !isNudged && !completionState(plan).complete;
  return rests ? { ...plan, abierto: true, sinAvance: 0, sinAccion: 0, avisado: false } : plan;
}

/** The chat's plan after a new task: the very same record when that changes nothing. */
export function planAfterTask(plan: LongPlan | undefined, task: Task): LongPlan | undefined {
  if (plan && task.goesOn) return resumed(plan, task);
  const { enMarcha, cierra, nuevo } = PLAN_LARGO;
  const origen = originOf(task.text);
  const objective = objectiveOf(task);
  const isRepeated = origen !== '' && plan?.origen === origen;
  const isSame = origen === '' || isRepeated || GOES_ON.test(origen);

  const hasNewCount = !objective || Boolean(plan?.cuenta && plan.cuenta !== objective.total);
  const isOver = isSame ? isRepeated && !task.isNudged && hasNewCount : true;
  const now = enMarcha(plan) && isOver ? cierra(plan) : plan;

  if (!objective || enMarcha(now) || (isRepeated && task.isNudged)) return now;
  const { card, executionId } = task;
  return {
    ...nuevo({ titulo: card?.title || origen, total: objective.total, origen }),
    ...(card && { cardId: card.id, executionId: executionId ?? null }),
  };
}
