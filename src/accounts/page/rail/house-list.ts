// The models of one house, in a menu beside the rail.
import { $, kbCtxMenu } from '../../../ui/page/index.ts';
import type { PickHouse } from '../../catalog/choice.ts';
import { visibleModels } from '../../catalog/display-order.ts';
import { MODEL_CATALOG, selectHouseModel } from '../models/index.ts';
import { outside as models } from '../models/outside.ts';
import { pointedModel } from './state.ts';

const GAP = 10;

let open: { menu: HTMLElement; button: Element } | undefined;

/** The press that closes a menu comes before the click, which must not open the same one again. */
let justClosed: Element | undefined;

export const isHouseListOpen = () => open?.menu.isConnected === true;

export function openHouseList(house: PickHouse, button: HTMLElement, byKey: boolean): void {
  if (!byKey && justClosed === button) return;
  const pointed = pointedModel(house);
  const items = visibleModels(MODEL_CATALOG[house]).map(({ id, name, default: isDefault }) => {
    const limit = models.turns.isModelExhausted(id) ? ' · límite' : '';
    const mark = id === pointed ? ' ✓' : isDefault ? ' · por defecto' : '';
    return { label: `${name}${limit}${mark}`, fn: () => selectHouseModel(house, id) };
  });
  const about = button.closest<HTMLElement>('.rail-house') ?? undefined;
  const x = $('zuvModels').getBoundingClientRect().right + GAP;
  open = { menu: kbCtxMenu(x, button.getBoundingClientRect().top, items, { about }), button };
}

export function startHouseList(): void {
  // On the window, for the menu closes at the document.
  window.addEventListener(
    'pointerdown',
    ({ target }) => {
      justClosed = isHouseListOpen() && open?.button.contains(target as Node) ? open.button : undefined;
    },
    true,
  );
}
