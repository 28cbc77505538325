/** How the note begins that stands for the answer of a turn cut short. */
export const INTERRUPTED = '⚠ Interrumpido — ';
export const UNKNOWN_CAUSE = 'el proceso no informó del motivo';
/** The cause that the user's own stop of a chat gives. */
export const STOPPED_BY_USER = 'lo detuviste tú';

/** Somebody asked for the stop, so it is no failure. */
export const wasStopped = (reply: string) =>
  reply.trimStart().startsWith(INTERRUPTED) && !reply.includes(UNKNOWN_CAUSE);
