import type { FolderListing, FolderView } from '../../surface-messages.ts';
import type { Content, Controls } from './dialog-content.ts';
import { element, neighbour } from './elements.ts';

function field(label: string): HTMLInputElement {
  return Object.assign(element('input', ''), { ariaLabel: label, placeholder: label, spellcheck: false });
}

export function folderContent(view: FolderView, { reply, acting }: Controls): Content {
  const button = (className: string, label: string, action: () => void) =>
    acting(element('button', className, label), action);
  const make = () => reply({ step: 'make', name: name.value });
  // Who has typed a new folder's name means that one, not the folder around it.
  const choose = () => (name.value ? make() : reply({ step: 'choose', path: path.value }));

  const path: HTMLInputElement = acting(field('Ruta de la carpeta'), () => reply({ step: 'go', path: path.value }));
  const up = button('up', '', () => reply({ step: 'enter', name: '..' }));
  up.title = 'Carpeta superior';
  const list = element('div', 'folders');
  const note = element('p', 'note');
  note.role = 'status';
  const name: HTMLInputElement = acting(field('Nombre de la nueva carpeta'), make);
  const naming = element('div', 'line', name, button('', 'Crear', make));
  const buttons = element(
    'div',
    'buttons',
    button('apart', 'Nueva carpeta', () => askName(true)),
    button('', 'Cancelar', () => reply({ step: 'dismiss' })),
    button('primary', view.buttonLabel, choose),
  );
  let listed: string | undefined;
  let rows: HTMLElement[] = [];

  function askName(asking: boolean): void {
    naming.hidden = !asking;
    name.value = '';
    (asking ? name : path).focus();
  }

  function update(listing: FolderListing): void {
    note.textContent = listing.note;
    // After a failed step, what was typed stays to be corrected.
    if (listing.path === listed && listing.note) return;
    listed = listing.path;
    path.value = listing.path;
    rows = listing.folders.map((folder) => {
      const row = acting(element('button', 'folder', element('span', 'label', folder)), () =>
        reply({ step: 'enter', name: folder }),
      );
      row.tabIndex = -1;
      return row;
    });
    list.replaceChildren(...(rows.length > 0 ? rows : [element('p', 'empty', 'No hay carpetas aquí dentro.')]));
    list.scrollTop = 0;
    askName(false);
  }

  update(view);
  const heading = element('div', '', element('p', 'message', view.title), element('p', 'detail', view.message));
  return {
    element: element('div', 'box picker', heading, element('div', 'line', up, path), list, naming, note, buttons),
    first: path,
    update,
    key(key, focused) {
      if (key === 'Escape' && !naming.hidden) askName(false);
      else if (key === 'ArrowDown' || key === 'ArrowUp') {
        neighbour(rows, focused as HTMLElement | null, key === 'ArrowUp' ? -1 : 1)?.focus();
      } else return false;
      return true;
    },
  };
}
