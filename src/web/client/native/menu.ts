import type { MenuEntry } from '../../records.ts';
import { make } from '../elements.ts';
import type { Parts } from '../parts.ts';
import type { NativeAction } from './action.ts';

/** Makes the list that stands for the application's menu, which this browser has no bar for. */
export function createMenu(parts: Parts, act: NativeAction) {
  const { state } = parts;
  const list = make('select', { ariaLabel: 'Menú de aplicación' });
  let last = '';
  /**
   * True while arrows and letters go through the closed list, as they do in some browsers. What they meet is not chosen
   * before Enter.
   */
  let isPassing = false;
  /** The control under which the last choice is on its way. */
  let acting: number | undefined;

  async function open(id: string): Promise<void> {
    acting = state.generation;
    // What is typed from now on is for what opens.
    for (const node of parts.edits.all().keys()) parts.edits.flush(node, true).catch(() => {});
    try {
      await act({ action: 'menu', id });
    } finally {
      acting = undefined;
    }
  }

  async function choose(): Promise<void> {
    const id = list.value;
    list.value = '';
    if (!id) return;
    parts.tools.close();
    await parts.ahead.lead(() => open(id));
  }

  const chosen = () => void choose().catch(parts.edits.tell);

  list.addEventListener('keydown', (event) => {
    const { key, altKey } = event;
    isPassing = !altKey && (key.startsWith('Arrow') || (key.length === 1 && key !== ' '));
    if (key !== 'Enter' || !list.value) return;
    // The field that gets the focus back would take the key for a new line.
    event.preventDefault();
    chosen();
  });
  list.addEventListener('pointerdown', () => {
    isPassing = false;
  });
  list.addEventListener('change', () => isPassing || chosen());

  return {
    list,
    isActing: () => acting === state.generation,

    follow(menu: MenuEntry[] | undefined): void {
      const now = JSON.stringify(menu);
      if (!menu || now === last) return;
      last = now;
      const options = menu.map(({ id, label }) => make('option', { value: id, textContent: label }));
      list.replaceChildren(make('option', { value: '', textContent: 'Menú' }), ...options);
    },

    end(): void {
      list.replaceChildren();
      last = '';
    },
  };
}
