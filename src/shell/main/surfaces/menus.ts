/*
 * Keeps the application menu and the last context menu, sends their entries to the windows and
 * runs what is chosen. Windows get only entries and answer with an id; the actions stay in the
 * built menus here. The control reaches the same menus by labels.
 */
import type { MenuItem, Menus } from '../../surfaces.ts';
import type { BuildMenu, Menu, MenuData } from './menu.ts';
import type { World, Worlds } from './worlds.ts';

export interface MenuControl {
  menu(): MenuData[];
  /** Chooses in the application menu by a path of labels. Throws when the item is absent or disabled. */
  choose(...labels: string[]): void;
  /** The last context menu, until something is chosen in it. */
  popup(): MenuData[] | null;
  choosePopup(...labels: string[]): void;
}

export function createMenus(worlds: Worlds, build: BuildMenu): { menus: Menus; control: MenuControl } {
  let items: MenuItem[] = [];
  let bar = build(items);
  let popup: { menu: Menu; world: World | undefined } | undefined;

  worlds.onEach((world) => {
    world.onReady(() => world.post({ surface: 'bar', entries: bar.entries }));
    world.on('choice', ({ menu, id }) => {
      if (menu === 'bar') bar.run(id, world);
      if (menu !== 'popup' || popup?.world !== world) return;
      // Cleared before the action runs, so that a context menu opened by the action itself is
      // kept.
      const chosen = popup;
      popup = undefined;
      chosen.menu.run(id, world);
    });
  });

  return {
    menus: {
      setApplicationMenu(next) {
        items = next;
        bar = build(items);
        worlds.post({ surface: 'bar', entries: bar.entries });
      },
      applicationMenu: () => items,
      popup(window, popupItems, { x, y }) {
        popup = { menu: build(popupItems), world: worlds.of(window) };
        popup.world?.post({ surface: 'popup', entries: popup.menu.entries, x, y });
      },
    },
    control: {
      menu: () => bar.data,
      choose: (...labels) => bar.choose(labels, worlds.front()),
      popup: () => popup?.menu.data ?? null,
      choosePopup(...labels) {
        const chosen = popup;
        if (!chosen) throw new Error('No context menu is open.');
        chosen.menu.choose(labels, chosen.world);
        // The action may have opened another context menu, which must stay. Otherwise the empty
        // entry list tells the window that this one is over.
        if (popup !== chosen) return;
        popup = undefined;
        chosen.world?.post({ surface: 'popup', entries: [], x: 0, y: 0 });
      },
    },
  };
}
