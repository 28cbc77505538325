// The message in which a card's task goes to its agent, as `parseKbTaskText` reads it back.
import { APP_NAME } from '../../base/product.ts';
import type { CardBoard } from '../../board/card-board.ts';
import { KB_CIERRE_CLARO_ES } from '../../board/lifecycle/claims.ts';
import { priorityLabel } from '../../board/live/priorities.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { CardPorts } from '../ports.ts';

export type TaskTexts = Pick<CardBoard, 'kbLines'> & Pick<CardPorts, 'kbFilePaths'>;

const HEAD = 'Tarea del tablero Kanban — hazla de verdad ahora:';
const FILES = '[Archivos adjuntos en la descripción — ábrelos y léelos como contexto (cualquier formato):';
const GROUP_HEAD =
  `Estas son tareas del tablero Kanban SIN agente asignado — tú (${APP_NAME}) las haces tú mismo ahora. N14: si delegas ` +
  'una tarea abriendo un nuevo agente, pásale el TEXTO EXACTO de la tarjeta TAL CUAL (copia y pega el prompt literal que ' +
  'ves abajo; NUNCA tu propia versión, resumen o reformulación) — el usuario escribió ese prompt a propósito. Cuando ' +
  'termines REALMENTE una, emite @@ZUV:kanban_done:[id]@@ (id entre corchetes) y un @@ZUV:summary:<≤10 palabras>@@. Si ' +
  'no puedes una, dilo y NO la marques hecha.';

/** The title on one line: a break would end the line that names the card. */
const titleOf = ({ title }: KanbanCard) => title.replace(/\s+/g, ' ').trim();

function filesNote(paths: readonly string[]): string {
  return paths.length > 0 ? `\n\n${[FILES, ...paths.map((path) => `- ${path}`)].join('\n')}]` : '';
}

export function kbTaskText(card: KanbanCard, { kbLines, kbFilePaths }: TaskTexts): string {
  const { id, content, priority } = card;
  return (
    `${HEAD}\n\n[${id}] ${titleOf(card)} — ${priorityLabel(priority)}\n${kbLines(content)}${filesNote(kbFilePaths(content))}` +
    `\n\nCuando TERMINES de verdad, emite @@ZUV:kanban_done:[${id}]@@ y un @@ZUV:summary:<≤10 palabras>@@. Si no puedes ` +
    `terminar EL TRABAJO, dilo y NO la marques hecha. ${KB_CIERRE_CLARO_ES}`
  );
}

/** The message for the manager, which works the cards without an agent. */
export function managerTaskText(card: KanbanCard, { kbLines, kbFilePaths }: TaskTexts): string {
  const { id, priority, content } = card;
  const line = `• [${id}] ${titleOf(card)} — ${priorityLabel(priority)}`;
  return `${GROUP_HEAD}\n\n${line}\n${kbLines(content)}${filesNote(kbFilePaths(content))}`;
}
