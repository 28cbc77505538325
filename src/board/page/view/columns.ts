import { arrange, create, setText } from '../../../ui/page/index.ts';
import { kbColTitle } from '../../live/columns.ts';
import type { BoardColumn } from '../../records.ts';

/** A column as it is shown. The element lives for as long as the column is. */
export interface ShownColumn {
  element: HTMLElement;
  dot: HTMLElement;
  title: HTMLElement;
  count: HTMLElement;
  body: HTMLElement;
}

export function columnElement({ id }: BoardColumn): ShownColumn {
  const dot = create('span', { className: 'kb-dot', ariaHidden: 'true' });
  const title = create('div', { className: 'kb-col-title' });
  const count = create('span', { className: 'kb-count' });
  const head = create('div', { className: 'kb-col-head' }, dot, title, count);
  const body = create('div', { className: 'kb-col-body', role: 'tree', ariaMultiSelectable: 'true' });
  // Or Tab would stop at each column that scrolls.
  body.tabIndex = -1;
  const element = create('section', { className: 'kb-col' }, head, body);
  element.dataset.col = body.dataset.col = id;
  return { element, dot, title, count, body };
}

/** Brings a column's head up to date. `total` also counts ids without a card. */
export function paintColumn(
  { element, dot, title, count, body }: ShownColumn,
  column: BoardColumn,
  total: number,
): void {
  const name = kbColTitle(column);
  setText(title, name);
  setText(count, String(total));
  if (dot.style.backgroundColor !== column.color) dot.style.backgroundColor = column.color;
  const label = `${name}, ${total}`;
  if (element.ariaLabel !== label) element.ariaLabel = body.ariaLabel = label;
  // The title comes back once no name is being typed in its place.
  const head = dot.parentElement;
  const isMissing = head && title.parentElement !== head && !head.classList.contains('kb-editing');
  if (isMissing) arrange(head, [dot, title, count]);
}
