import { valido } from './counter.ts';
import type { LongPlan } from './records.ts';
import { asText } from './values.ts';

const position = ({ hechos, total }: LongPlan, of: string) =>
  total > 0 ? `${hechos}${of}${total}` : `${hechos} hechas`;

/** The plan's line in the status bar of its chat. */
export function texto(plan: LongPlan | null | undefined): string {
  if (!valido(plan)) return '';
  const nota = asText(plan.nota);
  return `Tarea: ${plan.titulo} — ${position(plan, '/')}${nota && ` · ${nota}`}`;
}

/** The hidden user turn that sends the agent on to the next unit. */
export function empujon(plan: LongPlan, spanish: boolean): string {
  const at = position(plan, ' de ');
  return spanish
    ? `[CONTINÚA LA TAREA LARGA. Vas por ${at}: «${plan.titulo}». Sigue por la siguiente unidad y HAZLA; no ` +
        'resumas, no vuelvas a planificar, no pidas permiso y no entregues un índice en vez del trabajo. Cuando termines ' +
        'este trozo, informa del avance con @@ZUV:progreso:<hechas>/<total>|<título>|<en qué punto estás>@@.]'
    : `[CONTINUE THE LONG TASK. You are at ${at}: "${plan.titulo}". Take the next unit and DO it; do not ` +
        'summarise, do not re-plan, do not ask permission and do not hand back an index instead of the work. When this ' +
        'chunk is done, report progress with @@ZUV:progreso:<done>/<total>|<title>|<where you are>@@.]';
}
