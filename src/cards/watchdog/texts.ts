// What the watchdog says: to the agent of an open card, which the user does not see, on a card that it parks, in its chat,
// and in passing.
import { beginningOf } from '../../base/prose.ts';
import type { CardBoard } from '../../board/card-board.ts';
import { KB_CIERRE_CLARO_ES } from '../../board/lifecycle/claims.ts';
import { AGENT_STOPPED, SEE_ITS_CHAT } from '../../board/lifecycle/reasons.ts';
import type { KanbanCard } from '../../board/records.ts';

type Named = Pick<KanbanCard, 'id' | 'title'>;

const TITLE_MAX = 80;
/** How much of a card is read, which is enough to fill the text of a task, also when its pictures stand in between. */
const HTML_MAX = 40_000;
const BODY_MAX = 4000;

const VERIFY_GROUP =
  'Esta tarea del Kanban sigue abierta aunque tu turno terminó. VERIFICA de verdad si está hecha: si lo está, emite ' +
  '@@ZUV:kanban_done:[id]@@ y un @@ZUV:summary:<≤10 palabras>@@; si no, termínala ahora sin repetir lo ya hecho.';
const NUDGE_GROUP =
  'Esta tarea del Kanban sigue EN PROGRESO y no está marcada como hecha — continúa y termínala ahora. Cuando la ' +
  'termines de verdad, emite @@ZUV:kanban_done:[id]@@ y un @@ZUV:summary:<≤10 palabras>@@:';

const titleOf = ({ title }: Named) => beginningOf(title, TITLE_MAX);

/** The line by which a message for the manager names a task. */
const taskBullet = (card: Named) => `• [${card.id}] ${titleOf(card)}`;

/** Sends an agent on after a turn that was interrupted. */
export const kbNudgeText = (card: Named) =>
  `La tarea del Kanban [${card.id}] "${titleOf(card)}" sigue EN PROGRESO y no está marcada como hecha. Continúa ` +
  `trabajando en ella ahora hasta terminarla de verdad; entonces emite @@ZUV:kanban_done:[${card.id}]@@ y un ` +
  '@@ZUV:summary:<≤10 palabras>@@. Si ya está completa, emite el sentinel ahora. Si estás bloqueado, di por qué en una ' +
  `línea y sigue con lo que puedas. ${KB_CIERRE_CLARO_ES}`;

/** Asks an agent that says it is done to close its card. */
export const kbCloseText = ({ id }: Named) =>
  `Dices que la tarea está hecha, pero la tarjeta [${id}] NO está en la columna Hecho, así que para la app sigue ` +
  `abierta. Si de verdad está terminada, emite AHORA @@ZUV:kanban_done:[${id}]@@ (línea propia). Si NO lo está, di en ` +
  `una frase qué falta y sigue con ello. ${KB_CIERRE_CLARO_ES}`;

/** Has an agent verify its work. The task comes along: of a long chat, the agent may no longer get the beginning. */
export function kbVerifyText(
  card: Named & Pick<KanbanCard, 'content'>,
  { kbLines }: Pick<CardBoard, 'kbLines'>,
): string {
  const body = kbLines((card.content ?? '').slice(0, HTML_MAX)).slice(0, BODY_MAX);
  return [
    `VERIFICACIÓN OBLIGATORIA de la tarea del Kanban [${card.id}] "${titleOf(card)}". Tu turno anterior terminó sin marcarla como hecha.`,
    '',
    'TAREA ORIGINAL:',
    `"""${body}"""`,
    '',
    'Hazlo así, en ESTE turno:',
    '1) PRIMERO comprueba el estado real SOLO LECTURA (lee los ficheros/ejecuta comprobaciones no destructivas) para saber qué está hecho de verdad.',
    '2) NO repitas ninguna acción ya realizada ni ninguna acción no idempotente (no vuelvas a crear, enviar, publicar, desplegar ni duplicar nada). Haz ÚNICAMENTE lo que falte.',
    '3) Cumple TODOS los innegociables.',
    KB_CIERRE_CLARO_ES,
    'Termina con UNA de estas tres salidas: (a) si está completa y verificada (aunque falte una certificación del ' +
      `proceso) → @@ZUV:kanban_done:[${card.id}]@@ + @@ZUV:summary:<≤10 palabras>@@; (b) si faltaba algo → complétalo ` +
      'ahora y luego emite los dos sentinels; (c) si NO puedes verificar EL TRABAJO (no una certificación del proceso), ' +
      'di en una línea el bloqueo EXACTO y no la marques hecha. Está PROHIBIDO pedirle al usuario que lo compruebe él: ' +
      'la verificación es tuya.',
  ].join('\n');
}

export const kbGroupVerifyText = (card: Named) => `${VERIFY_GROUP}\n${taskBullet(card)}`;

export const kbGroupNudgeText = (card: Named) => `${NUDGE_GROUP}\n${taskBullet(card)}`;

export const REASONS = {
  stopped: AGENT_STOPPED,
  failed: SEE_ITS_CHAT,
  noAgent: 'su agente ya no existe: revisa el trabajo y pulsa ▶ para seguir',
  closed: 'su agente no está abierto: revisa el trabajo y pulsa ▶ para seguir',
  notOpened: 'su agente no se pudo abrir: revisa y pulsa ▶ para seguir',
  noWorkspace: 'su espacio de trabajo no estuvo disponible en un día: pulsa ▶ para seguir',
  noProgress: 'sin avance tras varios intentos: revisa lo hecho y pulsa ▶ para seguir',
  notClosed:
    'el agente terminó sin cerrarla (ya se le pidió cerrarla y verificarla): comprueba si está hecha y márcala, o pulsa ▶',
  groupNoProgress: 'casi un día de reintentos sin avanzar: revisa y pulsa ▶ para seguir',
  groupNotClosed: 'terminó sin cerrarla (ya se le pidió verificarla): comprueba si está hecha y márcala, o pulsa ▶',
} as const;

/** What a chat is told of a card that did not go to "Para revisar". */
export const NOTICES = {
  givenUp: '⚠ Llevo casi un día reintentando esta tarea sola sin conseguir avanzar. La dejo en pausa; ▶ la retoma.',
  blocked: '⚠ Llevo casi un día sin poder avanzar esta tarea. La dejo en pausa; ▶ la retoma.',
  unconfirmed: '⚠ Sin confirmar. Pulsa ▶.',
  groupGivenUp: '⚠ Llevo casi un día reintentando estas tareas sin conseguir avanzar. Las dejo en pausa; ▶ las retoma.',
} as const;

const NAME_MAX = 40;

const taskIn = (title: string, workspace = '') =>
  `Tarea «${title.slice(0, NAME_MAX)}»${workspace && ` («${workspace}»)`}`;

export const waitsForWorkspace = (title: string, workspace?: string) =>
  `${taskIn(title, workspace)}: su espacio de trabajo aún no está disponible. Sigo intentándolo sola.`;

export const workspaceGivenUp = (title: string, workspace?: string) =>
  `⚠ ${taskIn(title, workspace)}: llevo un día sin poder abrir su espacio de trabajo. La dejo en pausa; ▶ la retoma.`;
