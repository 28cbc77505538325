// What the hand looks for on the screen.
import { $ } from '../../../ui/page/index.ts';

export const boardElement = () => $('kbBoard');

/** With many columns the board is wider than its stage, which scrolls. */
export const stageElement = () => boardElement().parentElement ?? boardElement();

/** Without a look at the cards, which may be thousands. */
export const columnElements = (): HTMLElement[] =>
  ([...boardElement().children] as HTMLElement[]).filter(({ classList }) => classList.contains('kb-col'));

export const columnElement = (colId: string) => columnElements().find(({ dataset }) => dataset.col === colId);

export const bodyOf = (column: Element | undefined) => column?.querySelector<HTMLElement>('.kb-col-body') ?? undefined;

/** The filter of the board hides cards, and a drag hides the one that it carries. */
export const isOnShow = (element: HTMLElement) =>
  element.style.display !== 'none' && !element.classList.contains('kb-lifted');

/** The ids of the cards in a column, from this element on. */
export function cardIdsFrom(first: Element | null): string[] {
  const ids: string[] = [];
  for (let element = first; element; element = element.nextElementSibling) {
    const { id } = (element as HTMLElement).dataset;
    if (id) ids.push(id);
  }
  return ids;
}

export const isTyping = ({ target }: Event): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'));
