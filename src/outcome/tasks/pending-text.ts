const PENDIENTE_MAX = 600;
const CUT = '\n\n(…recortado)';
const UNFINISHED = 'Quedó a medias.';

/** What the chat shows of a counted turn that is not finished: its own words, and a short note. */
export function mensajePendiente(ownText: string, note: string): string {
  const own = ownText.trim();
  const shown = own.length > PENDIENTE_MAX ? own.slice(0, PENDIENTE_MAX).trimEnd() + CUT : own;
  return [shown, note.trim()].filter(Boolean).join('\n\n') || UNFINISHED;
}
