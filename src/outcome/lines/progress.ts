// The chat's long plan moves by what its agent reports.
import { ACCIONES_INCOMPLETAS } from '../../accounts/failures/external-kill.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { OutcomePorts } from '../ports.ts';
import type { Lines, ReplyTurn } from '../reply-outcome.ts';
import { replaceOutsideCode, visible } from '../visible.ts';

const REPORT = /@@ZUV:progreso:[^@]*(?:(?=@@ZUV:)|@@)/g;

/** How many actions of the reply count. One that failed has done nothing that does. */
function countActions({ error, text, actions = [] }: ReplyTurn['answer']): number {
  const hasFailed = Boolean(error) || visible(text).startsWith('⚠');
  return hasFailed ? 0 : actions.filter((action) => action !== ACCIONES_INCOMPLETAS).length;
}

export function createProgress({ repaintOverview }: OutcomePorts): Lines['aplicaProgreso'] {
  return function aplicaProgreso(text, { host, answer }, report) {
    const rest = replaceOutsideCode(text, REPORT, '');
    const plan = host.plan();
    if (rest === text || !report || !PLAN_LARGO.enMarcha(plan)) return { text: rest, hasMoved: false };
    const next = PLAN_LARGO.avanza(plan, report, { acciones: countActions(answer) });
    // Only verified work closes it. It is saved together with the reply: a page that ends before that reads the reply
    // again, and would count it twice.
    host.setPlan({ ...next, abierto: plan.abierto });
    repaintOverview();
    return { text: rest, hasMoved: true };
  };
}
