import { textOf } from '../../../base/json.ts';
import type { KanbanCard } from '../../../board/records.ts';
import { $ } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { addBar, barButton, hideBar, searchField, showBar } from './bar-parts.ts';

export const kbFilterState = {
  /** What the cards on screen must hold, trimmed and in lower case; empty for no filter. */
  _kbFilter: '',
  /** The text of each card, by its id. Within the cards, every save of the board would carry it twice. */
  _kbBuscaCache: new Map<string, { sello: string; texto: string }>(),
};

function searchableText(card: KanbanCard | undefined): string {
  if (!card) return '';
  const content = textOf(card.content);
  const sello = `${card.updatedAt ?? ''}:${content.length}`;
  const known = kbFilterState._kbBuscaCache.get(card.id);
  if (known?.sello === sello) return known.texto;
  const texto = `${textOf(card.title)} ${outside.board.kbText(content)}`.toLowerCase();
  kbFilterState._kbBuscaCache.set(card.id, { sello, texto });
  return texto;
}

export function applyKbFilter(): void {
  const { _kbFilter } = kbFilterState;
  const cards = new Map(_kbFilter ? outside.board.activeCards().map((card) => [card.id, card]) : []);
  // The text of a deleted card must not outlive it.
  for (const id of kbFilterState._kbBuscaCache.keys()) {
    if (_kbFilter && !cards.has(id)) kbFilterState._kbBuscaCache.delete(id);
  }
  for (const element of document.querySelectorAll<HTMLElement>('.kb-card')) {
    const passes = searchableText(cards.get(element.dataset.id ?? '')).includes(_kbFilter);
    element.style.display = passes ? '' : 'none';
  }
}

function filterBy(text: string): void {
  kbFilterState._kbFilter = text.trim().toLowerCase();
  applyKbFilter();
}

function build(): HTMLElement {
  return addBar(
    'kbFilterBar',
    searchField('kbFilterInput', 'Filter cards…', 'Filtrar tarjetas', filterBy),
    barButton('kbFilterClose', '✕', 'Quitar el filtro', closeKbFilter),
  );
}

export function openKbBoardFilter(): void {
  const bar = document.getElementById('kbFilterBar') ?? build();
  const field = $<HTMLInputElement>('kbFilterInput');
  field.value = kbFilterState._kbFilter;
  showBar(bar, field);
}

export function closeKbFilter(): void {
  filterBy('');
  const bar = document.getElementById('kbFilterBar');
  if (bar) hideBar(bar);
}
