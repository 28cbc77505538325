/** How the note begins that stands for the answer of a turn cut short. */
export const INTERRUPTED = '⚠ Interrumpido — ';
export const UNKNOWN_CAUSE = 'el proceso no informó del motivo';

/** Somebody asked for the stop, so it is no failure. */
export const wasStopped = (reply: string) =>
  reply.trimStart().startsWith(INTERRUPTED) && !reply.includes(UNKNOWN_CAUSE);
