import { FOLDER_TEXTS } from '../../folder-texts.ts';
import type { FolderListing, FolderView } from '../../surface-messages.ts';
import type { Content, Controls } from './dialog-content.ts';
import { element, neighbour } from './elements.ts';

function field(label: string): HTMLInputElement {
  return Object.assign(element('input', ''), { ariaLabel: label, placeholder: label, spellcheck: false });
}

export function folderContent(view: FolderView, { reply, acting }: Controls): Content {
  const texts = FOLDER_TEXTS[view.language];
  const button = (className: string, label: string, action: () => void) =>
    acting(element('button', className, label), action);
  const make = () => reply({ step: 'make', name: name.value });

  function choose(): void {
    // Who has typed a new folder's name means that one, not the folder around it.
    if (!hasOffer() && name.value) make();
    else if (hasOffer() && path.value === listed?.path) reply({ step: 'choose-new', name: name.value });
    else reply({ step: 'choose', path: path.value });
  }

  const path: HTMLInputElement = acting(field(texts.path), () =>
    // Enter in the path field means the listed folder itself, if the path is still that.
    path.value === listed?.path ? choose() : reply({ step: 'go', path: path.value }),
  );
  const up = button('up', '', () => reply({ step: 'enter', name: '..' }));
  up.title = texts.up;
  const list = element('div', 'folders');
  const note = element('p', 'note');
  note.role = 'status';
  const name: HTMLInputElement = acting(field(texts.newName), () => (hasOffer() ? choose() : make()));
  const onlyMake = button('', texts.make, make);
  const naming = element('div', 'line', element('span', 'caption', texts.newCaption), name, onlyMake);
  const startNaming = button('apart', texts.newFolder, () => askName(true));
  const use = button('primary', '', choose);
  const buttons = element(
    'div',
    'buttons',
    startNaming,
    button('', texts.cancel, () => reply({ step: 'dismiss' })),
    use,
  );
  let listed: FolderListing | undefined;
  let rows: HTMLElement[] = [];
  const hasOffer = () => listed?.offer !== undefined;

  function askName(asking: boolean): void {
    naming.hidden = !asking;
    name.value = '';
    (asking ? name : path).focus();
  }

  function update(listing: FolderListing): void {
    note.textContent = listing.note;
    // After a failed step, what was typed stays to be corrected.
    if (listing.path === listed?.path && listing.note) return;
    listed = listing;
    path.value = listing.path;
    rows = listing.folders.map((folder) => {
      const row = acting(element('button', 'folder', element('span', 'label', folder)), () =>
        reply({ step: 'enter', name: folder }),
      );
      row.tabIndex = -1;
      return row;
    });
    list.replaceChildren(...(rows.length > 0 ? rows : [element('p', 'empty', texts.empty)]));
    list.scrollTop = 0;
    askName(hasOffer());
    for (const control of [onlyMake, startNaming]) control.hidden = hasOffer() || listing.refused === 'altogether';
    // The button rests, but a path that is typed meanwhile can still be chosen.
    use.ariaDisabled = String(listing.refused !== undefined);
    use.textContent = hasOffer() ? texts.makeAndUse : view.buttonLabel;
    if (!listing.offer) return;
    name.value = listing.offer;
    name.select();
  }

  update(view);
  const heading = element('div', '', element('p', 'message', view.title), element('p', 'detail', view.message));
  return {
    element: element('div', 'box picker', heading, element('div', 'line', up, path), list, naming, note, buttons),
    first: hasOffer() ? name : path,
    update,
    key(key, focused) {
      if (key === 'Escape' && !naming.hidden && !hasOffer()) {
        askName(false);
        // What was said of the name goes with it.
        note.textContent = listed?.note ?? '';
      } else if (key === 'ArrowDown' || key === 'ArrowUp') {
        neighbour(rows, focused as HTMLElement | null, key === 'ArrowUp' ? -1 : 1)?.focus();
      } else return false;
      return true;
    },
  };
}
