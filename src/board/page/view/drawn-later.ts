// The cards far down a column. They are drawn right after the board has come up, a few at a time.
import { kbCardAnywhere } from '../../live/general.ts';
import type { KanbanCard } from '../../records.ts';
import { emptyCardEl, paintCard } from '../card/element.ts';
import { openPass } from '../card/pass.ts';
import { outside, session } from '../outside.ts';

const SLICE = 8;

const waiting = new Map<HTMLElement, string>();

export const isDrawnLater = (element: HTMLElement) => waiting.has(element);

function drawSome(): void {
  const { clock, cards } = outside;
  try {
    cards.inOnePass(() => {
      const pass = openPass();
      const end = clock.monotonic() + SLICE;
      for (const [element, cardId] of waiting) {
        // Taken out before it is painted, so that a card whose painting throws is not tried again.
        waiting.delete(element);
        const card = kbCardAnywhere(session.live.KB, cardId);
        if (card && element.isConnected) paintCard(element, card, pass);
        // Checked after the card, so each run takes at least one out, even when a single card
        // outlasts the slice.
        if (clock.monotonic() > end) break;
      }
    });
  } finally {
    // In `finally`, so that one failing card does not strand those behind it.
    if (waiting.size > 0) clock.after(0, drawSome);
  }
}

export function drawLater(card: KanbanCard): HTMLElement {
  const element = emptyCardEl(card);
  // Only a card that enters an empty queue books a run; drawSome books the following ones.
  if (waiting.size === 0) outside.clock.after(0, drawSome);
  waiting.set(element, card.id);
  return element;
}
