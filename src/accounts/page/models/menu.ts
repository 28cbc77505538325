// The menu of every model chooser: the houses, then the models of one.
import { kbCtxMenu, type MenuItem } from '../../../ui/page/index.ts';
import { type CatalogHouse, type CatalogModel, entryOf, housesOf } from '../../catalog/catalog.ts';
import { visibleModels } from '../../catalog/display-order.ts';
import type { ModelId } from '../../records.ts';
import { MODEL_CATALOG } from './state.ts';

export interface ModelMenu {
  /** The houses on offer. With none, the models of every house are listed. */
  houses: CatalogHouse[];
  current: ModelId | null;
  /** Stands first on both levels. */
  head?: MenuItem[];
  /** How the first level names the OpenAI house. */
  openaiLabel: string;
  /** Without a level of houses, each model says which one it is of. */
  namesHouse?: boolean;
  noteOf?(id: ModelId): string;
  /** Marked while the menu is open. */
  about?: HTMLElement;
  pick(id: ModelId): void;
}

export const tick = (chosen: boolean) => (chosen ? ' ✓' : '');

/** Shows the menu; `opened` is the house of its second level. */
export function showModelMenu(x: number, y: number, menu: ModelMenu, opened?: CatalogHouse): void {
  const items = entriesOf(menu, opened, (next) => showModelMenu(x, y, menu, next));
  kbCtxMenu(x, y, [...(menu.head ?? []), ...items], { about: menu.about });
}

function entriesOf(
  menu: ModelMenu,
  opened: CatalogHouse | undefined,
  open: (house?: CatalogHouse) => void,
): MenuItem[] {
  const { houses, current } = menu;
  const modelEntry = ({ id, name }: CatalogModel, prefix = ''): MenuItem => ({
    label: `${prefix}${name}${tick(id === current)}${menu.noteOf?.(id) ?? ''}`,
    fn: () => menu.pick(id),
  });

  if (opened) {
    return [
      { label: '← Casas', fn: () => open() },
      { sep: true },
      ...visibleModels(opened).map((model) => modelEntry(model)),
    ];
  }
  if (houses.length > 1) {
    return houses.map((house) => ({
      label: `${house.id === 'openai' ? menu.openaiLabel : house.name} ›${tick(Boolean(entryOf(house, current)))}`,
      fn: () => open(house),
    }));
  }
  return (houses.length > 0 ? houses : housesOf(MODEL_CATALOG)).flatMap((house) =>
    visibleModels(house).map((model) => modelEntry(model, menu.namesHouse ? `${house.name} · ` : '')),
  );
}
