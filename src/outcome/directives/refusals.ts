// Why a directive was not carried out: what its agent needs to write it again, and what the user reads below the reply.
import { APP_NAME } from '../../base/product.ts';
import { toldAs } from '../line-text.ts';
import { WAITS_THERE } from '../relays.ts';

export interface Refusal {
  /** For the agent. */
  refusal: string;
  /** For the user: the reason, and what he can do. */
  told: string;
}

/** What he can do where something could not be stored. */
export const MAKE_ROOM = 'Mira si queda sitio en el disco, y pídemelo otra vez.';

/** What the user calls that which each directive does. */
const ACTS: Readonly<Record<string, string>> = {
  vault_set: 'guardar la credencial',
  vault_delete: 'borrar la credencial',
  privileged_run: 'ejecutar la orden de administrador',
  skill_move: 'mover la skill',
  skill_delete: 'borrar la skill',
  skill_category: 'cambiar la categoría de la skill',
  loop_create: 'crear el bucle',
  loop_update: 'cambiar el bucle',
  loop_delete: 'borrar el bucle',
  rule_add: 'añadir la regla',
  rule_edit: 'cambiar la regla',
  rule_delete: 'borrar la regla',
  rule_toggle: 'activar o apagar la regla',
  inject: `avisar a ${APP_NAME}`,
  route: 'pasar la tarea',
  new_agent: 'abrir un agente',
  send_to_agent: 'escribir a otro agente',
  read_agent: 'leer otro chat',
  rename_chat: 'renombrar el chat',
  kanban_add: 'añadir la tarjeta',
  kanban_play: 'poner en marcha la tarjeta',
  sleep_when_idle: 'dormir el equipo',
  open_panels: 'abrir paneles',
  close_panel: 'cerrar el panel',
};

export function actOf(name: string): string {
  const kind = name.toLowerCase();
  return (Object.hasOwn(ACTS, kind) && ACTS[kind]) || 'dar uno de los pasos';
}

/**
 * What a row answers for a directive that it has not carried out. `what`: how the agent is told of it. `whom`: what the user
 * calls that which it was for.
 */
export const refused = (name: string, { refusal, told }: Refusal, what = name, whom = ''): string =>
  toldAs(`⚠ ${what}: ${refusal}`, `No he podido ${actOf(name)}${whom && ` (${whom})`}: ${told}`);

/** Tells of words that have reached another chat, and wait there for its user. `what`: what was done, for the agent. */
export const restsThere = (what: string, whose: string): string =>
  toldAs(`${what}: ${WAITS_THERE}`, `Lo que he escrito a ${whose} espera en su chat. Escribe allí para que siga.`);
