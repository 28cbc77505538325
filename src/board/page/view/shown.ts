// What stands on the board. The repaint notes it, and whoever looks for a card finds it here.
import { $, isShown } from '../../../ui/page/index.ts';

let cards: ReadonlyMap<string, HTMLElement> = new Map();

export function noteCards(next: typeof cards): void {
  cards = next;
}

/** The elements of the cards, by their ids. */
export const cardElements = () => cards;

/** Whether the board is shown, also under an open card. */
export const isBoardShown = () => isShown($('kanbanView'));
