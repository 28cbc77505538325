/** How the note begins that stands for the answer of a turn cut short. */
export const INTERRUPTED = '⚠ Interrumpido — ';
export const UNKNOWN_CAUSE = 'el proceso no informó del motivo';
/** The cause that the user's own stop of a chat gives. */
export const STOPPED_BY_USER = 'lo detuviste tú';
/** Those of a stop on the board: one of a card, and one by which a card left "En proceso". */
export const STOPPED_CARD = 'detuviste la tarjeta del Kanban';
export const MOVED_CARD = 'sacaste la tarjeta de «En proceso»';
/** By whomever, here or on another computer. */
export const DELETED_CARD = 'se borró la tarjeta del Kanban';
/** Of an agent that was waiting to go on with it. */
export const GIVEN_CARD = 'diste la tarjeta a otro agente';

export const STOPS_OF_USER: readonly (string | null)[] = [STOPPED_BY_USER, STOPPED_CARD, MOVED_CARD, DELETED_CARD];

export const stoppedBecause = (reason: string) => `${INTERRUPTED}se detuvo antes de terminar (${reason}).`;

/** Somebody asked for the stop, so it is no failure. */
export const wasStopped = (reply: string) =>
  reply.trimStart().startsWith(INTERRUPTED) && !reply.includes(UNKNOWN_CAUSE);
