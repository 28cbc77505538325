// What the hand looks for on the screen.
import { $ } from '../../../ui/page/index.ts';

export const boardElement = () => $('kbBoard');

/** What scrolls the board, which is wider with many columns. */
export const stageElement = () => boardElement().parentElement ?? boardElement();

/** The columns, found without a look at the cards, which may be thousands. */
export const columnElements = (): HTMLElement[] =>
  ([...boardElement().children] as HTMLElement[]).filter(({ classList }) => classList.contains('kb-col'));

export const columnElement = (colId: string) => columnElements().find(({ dataset }) => dataset.col === colId);

export const bodyOf = (column: Element | undefined) => column?.querySelector<HTMLElement>('.kb-col-body') ?? undefined;

/** Marks the column on which what is dragged would land. */
export function markHot(hot: Element | null): void {
  for (const column of columnElements()) column.classList.toggle('drop-hot', column === hot);
}

/** Whether the element is in view. The filter of the board hides cards, and a drag hides the one that it carries. */
export const isOnShow = (element: HTMLElement) =>
  element.style.display !== 'none' && !element.classList.contains('kb-lifted');

/** The ids of the cards or the columns that stand behind this element. */
export function idsBehind(element: Element, kind: 'col' | 'id'): string[] {
  const ids: string[] = [];
  for (let next = element.nextElementSibling; next; next = next.nextElementSibling) {
    const id = (next as HTMLElement).dataset[kind];
    if (id) ids.push(id);
  }
  return ids;
}

export const isTyping = ({ target }: Event): boolean =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.matches('input:not([type="checkbox"]), textarea, select'));
