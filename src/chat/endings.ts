/** How the note begins that stands for the answer of a turn cut short. */
export const INTERRUPTED = '⚠ Interrumpido — ';
export const UNKNOWN_CAUSE = 'el proceso no informó del motivo';
/** The cause that the user's own stop of a chat gives. */
export const STOPPED_BY_USER = 'lo detuviste tú';
/** The causes that a stop on the board gives: of a card, and of one that left "En proceso". */
export const STOPPED_CARD = 'detuviste la tarjeta del Kanban';
export const MOVED_CARD = 'sacaste la tarjeta de «En proceso»';
/** The cause when a card was deleted, by whomever, here or on another computer. */
export const DELETED_CARD = 'se borró la tarjeta del Kanban';
/** The cause for an agent that was waiting to go on with a card, when the user gave that to another. */
export const GIVEN_CARD = 'diste la tarjeta a otro agente';

/** The causes that taking a panel away gives: closing it, moving its chat, removing its workspace. */
export const CLOSED_CHAT = 'cerraste el chat';
export const MOVED_CHAT = 'el chat se movió a otro espacio';
export const CLOSED_AGENT = 'se cerró el agente';

export const STOPS_OF_USER: readonly (string | null)[] = [
  STOPPED_BY_USER,
  STOPPED_CARD,
  MOVED_CARD,
  DELETED_CARD,
  CLOSED_CHAT,
  MOVED_CHAT,
  CLOSED_AGENT,
];

export const STOP_NOT_SAVED =
  'Tarea interrumpida, pero la parada no se pudo guardar: si reinicias, podría reanudarse sola.';

export const stoppedBecause = (reason: string) => `${INTERRUPTED}se detuvo antes de terminar (${reason}).`;

/** Whether somebody asked for the stop, so that it is no failure. */
export const wasStopped = (reply: string) =>
  reply.trimStart().startsWith(INTERRUPTED) && !reply.includes(UNKNOWN_CAUSE);
