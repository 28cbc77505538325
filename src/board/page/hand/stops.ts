// What the focus can rest on: cards and the heads of columns.
import { bodyOf, columnElements, isOnShow } from './elements.ts';

export const headOf = (column: Element | undefined) => column?.querySelector<HTMLElement>('.kb-col-head') ?? undefined;

export const cardsIn = (column: Element | undefined): HTMLElement[] =>
  ([...(bodyOf(column)?.children ?? [])] as HTMLElement[]).filter(({ dataset }) => dataset.id).filter(isOnShow);

/** What the focus rests on: a card or a column's head. */
export const stopOf = (target: EventTarget | null): HTMLElement | undefined =>
  (target instanceof Element && target.closest<HTMLElement>('#kbBoard :is(.kb-card, .kb-col-head)')) || undefined;

/** The one itself, then those behind it, then those before it: who is nearest once it has gone. */
function nearestTo<Item>(one: Item, all: readonly Item[]): Item[] {
  const at = all.indexOf(one);
  return at < 0 ? [] : [...all.slice(at), ...all.slice(0, at).reverse()];
}

/** Runs a step that may take away the card or the column with the focus. The next one then gets it. */
export function keepingFocus(step: () => void): void {
  const stop = stopOf(document.activeElement);
  const columns = columnElements();
  const column = columns.find((each) => stop && each.contains(stop));
  const next = stop ? [...nearestTo(stop, cardsIn(column)), ...nearestTo(column, columns).map(headOf)] : [];
  step();
  if (!stop?.isConnected) next.find((each) => each?.isConnected)?.focus({ preventScroll: true });
}
