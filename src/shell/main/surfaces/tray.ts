import type { ToPage } from '../../surface-messages.ts';
import type { Trays } from '../../surfaces.ts';
import type { BuildMenu, Menu, MenuData } from './menu.ts';
import type { Worlds } from './worlds.ts';

export interface TrayControl {
  tray(): { title: string; tooltip: string; menu: MenuData[] } | null;
  clickTray(): void;
  chooseTray(...labels: string[]): void;
}

interface TrayState {
  images: Uint8Array[];
  pause: number;
  title: string;
  urgent: boolean;
  tooltip: string;
  menu: Menu;
  listeners: (() => void)[];
}

const textsOf = ({ title, urgent, tooltip, menu }: TrayState): ToPage => ({
  surface: 'tray',
  tray: { title, urgent, tooltip, entries: menu.entries },
});

const base64 = (pngs: Uint8Array[]) => pngs.map((png) => Buffer.from(png).toString('base64'));

// A message of its own, because the texts change more often than the images. The page animates them by itself.
const imagesOf = ({ images, pause }: TrayState): ToPage => ({
  surface: 'tray-image',
  images: base64(images),
  pause,
});

/** Keeps what the tray shows. The menu bar has room for one: the newest. */
export function createTrays(worlds: Worlds, build: BuildMenu): { trays: Trays; control: TrayControl } {
  let shown: TrayState | undefined;

  function existing(): TrayState {
    if (!shown) throw new Error('There is no tray.');
    return shown;
  }

  function click(): void {
    for (const listener of existing().listeners) listener();
  }

  function draw(target: Pick<Worlds, 'post'>): void {
    if (!shown) return;
    target.post(textsOf(shown));
    target.post(imagesOf(shown));
  }

  worlds.onEach((world) => {
    world.onReady(() => draw(world));
    world.on('tray-click', click);
    world.on('choice', ({ menu, id }) => menu === 'tray' && shown?.menu.run(id, world));
  });

  return {
    trays: {
      create(image) {
        const texts = { title: '', urgent: false, tooltip: '' };
        const state: TrayState = { images: [image], pause: 0, ...texts, menu: build([]), listeners: [] };
        shown = state;
        draw(worlds);
        function change(changes: Partial<TrayState>, message = textsOf): void {
          Object.assign(state, changes);
          if (shown === state) worlds.post(message(state));
        }
        return {
          setImage: (next) => change({ images: [next], pause: 0 }, imagesOf),
          animate: (images, pause) => change({ images, pause }, imagesOf),
          prepare: (images) => worlds.post({ surface: 'tray-ahead', images: base64(images) }),
          setTitle: (title, urgent = false) => change({ title, urgent }),
          setTooltip: (tooltip) => change({ tooltip }),
          setMenu: (items) => change({ menu: build(items) }),
          onClick: (listener) => void state.listeners.push(listener),
        };
      },
    },
    control: {
      tray() {
        if (!shown) return null;
        return { title: shown.title, tooltip: shown.tooltip, menu: shown.menu.data };
      },
      clickTray: click,
      chooseTray: (...labels) => existing().menu.choose(labels, worlds.front()),
    },
  };
}
