// What stands between a wish of the user and its step.
import { askConfirm, showToast, t } from '../../../ui/page/index.ts';
import { kbIsAll } from '../../live/general.ts';
import type { KanbanCard } from '../../records.ts';
import { session } from '../outside.ts';

/** A column or a board that is about to be deleted. */
interface Holder {
  /** What the question calls it, such as "la columna «Ideas»". */
  called: string;
  /** The cards that it holds. Nothing once it is gone. */
  cards(): readonly KanbanCard[] | undefined;
  /** Marked while the question is open. */
  element?: HTMLElement;
}

export const counted = (count: number) => (count === 1 ? '1 tarjeta' : `${count} tarjetas`);

/**
 * Asks before cards are deleted with what holds them. What holds none goes without a question. Agents go on meanwhile,
 * so a yes is for the cards that it was asked about.
 */
export async function agreesToDelete({ called, cards, element }: Holder): Promise<boolean> {
  const known = new Set<string>();
  for (;;) {
    const held = cards();
    if (!held) return false;
    if (held.every(({ id }) => known.has(id))) return true;
    for (const { id } of held) known.add(id);
    const answer = await askConfirm({
      text: `¿Eliminar ${called} con ${counted(held.length)}?`,
      names: held.map(({ title }) => title || t('kbUntitled')),
      marks: element ? [element] : [],
      yes: t('kbDelete'),
      forGood: true,
    });
    if (answer !== 'yes') return false;
  }
}

/** Refuses a change of columns on the General board, with a notice: they belong to each board. */
export function isRefusedOnGeneral(): boolean {
  const isRefused = kbIsAll(session.live.KB);
  if (isRefused) showToast(t('kbNotInAll'));
  return isRefused;
}
