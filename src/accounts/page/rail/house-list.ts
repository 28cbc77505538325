// The models of one house, in a menu beside the rail.
import { $, kbCtxMenu } from '../../../ui/page/index.ts';
import type { PickHouse } from '../../catalog/choice.ts';
import { visibleModels } from '../../catalog/display-order.ts';
import { MODEL_CATALOG, selectHouseModel } from '../models/index.ts';
import { outside as models } from '../models/outside.ts';
import { pointedModel } from './state.ts';

const GAP = 10;

/** What the list was about that the last press closed. */
let justClosed: Element | null = null;

/** Whether this press has closed the element's list: its click must not open it again. A double click's second may. */
export const hasJustClosed = (about: Element, { detail }: MouseEvent) => detail === 1 && about === justClosed;

export function openHouseList(house: PickHouse, card: HTMLElement, button: HTMLElement): void {
  const pointed = pointedModel(house);
  const items = visibleModels(MODEL_CATALOG[house]).map(({ id, name, default: isDefault }) => {
    const limit = models.turns.isModelExhausted(id) ? ' · límite' : '';
    const mark = id === pointed ? ' ✓' : isDefault ? ' · por defecto' : '';
    return { label: `${name}${limit}${mark}`, fn: () => selectHouseModel(house, id) };
  });
  const x = $('zuvModels').getBoundingClientRect().right + GAP;
  kbCtxMenu(x, button.getBoundingClientRect().top, items, { about: card });
}

export function startHouseList(): void {
  // The window hears a press first, and the menu closes at the document.
  window.addEventListener(
    'pointerdown',
    ({ target }) => {
      justClosed = target instanceof Element ? target.closest('.has-menu') : null;
    },
    true,
  );
}
