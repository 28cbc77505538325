// What the texts of the form stand for.
import type { LoopSettings } from '../../../records.ts';

/** The minutes in an answer. Null for one that sets nothing. */
export function minutesOf(answer: string | null): number | null {
  const minutes = Number.parseInt(answer ?? '', 10);
  return minutes > 0 ? minutes : null;
}

/** A box as agents read it: the words that the user sees, and where the files lie. */
export function boxText(visible: string, files: readonly string[]): string {
  const words = visible.replaceAll('\u00a0', ' ').trim();
  return files.length > 0 ? `${words}\n\n[Archivos adjuntos — ábrelos:\n${files.join('\n')}]`.trim() : words;
}

export type Missing = 'goal' | 'stop';

export function missingIn({ name, task, stopWhen }: Pick<LoopSettings, 'name' | 'task' | 'stopWhen'>): Missing | null {
  if (!name || !task) return 'goal';
  return stopWhen ? null : 'stop';
}
