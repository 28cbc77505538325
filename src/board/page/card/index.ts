import { create } from '../../../ui/page/index.ts';
import type { KanbanCard } from '../../records.ts';

/** Brings the run indicator and ▶ of a card that is drawn up to date. */
export function kbRefreshRunIndicator(_element: HTMLElement, _card: KanbanCard | undefined): void {}

export function kbCardEl(card: KanbanCard): HTMLElement {
  const element = create('div', { className: 'kb-card' }, create('div', { className: 'kb-card-title' }, card.title));
  element.dataset.id = card.id;
  return element;
}
