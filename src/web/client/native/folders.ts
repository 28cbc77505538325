// A question of the server for one of its folders, or a look through its files.
import type { FolderListing, NativeDialog } from '../../records.ts';
import { button, make } from '../elements.ts';
import type { Parts } from '../parts.ts';
import type { NativeAction } from './action.ts';
import { type Overlay, openOverlay } from './layer.ts';

const NEW_FOLDER = 'Nombre de nueva carpeta';

/** Where the user has got to. */
interface Place {
  id: string;
  folder: string;
  /** The name of a new folder, as far as it is typed. */
  name: string;
}

type Gate = (work: () => Promise<unknown>) => Promise<void>;

/** Lets one piece of work through at a time: a button that is pressed twice would overtake itself. */
function createGate(tell: (error: unknown) => void): Gate {
  let isBusy = false;
  return async (work) => {
    if (isBusy) return;
    isBusy = true;
    await work().catch(tell);
    isBusy = false;
  };
}

const link = (name: string, url: string) =>
  make('a', { textContent: `↓ ${name}`, href: url, target: '_blank', rel: 'noopener noreferrer' });

export function createFolders(parts: Parts, act: NativeAction) {
  const tell = (error: unknown) => parts.edits.tell(error);
  let shown: { place: Place; overlay: Overlay } | undefined;
  /** The place in a question that went away with the control of this tab, and comes back with it. */
  let left: Place | undefined;
  /** The question that was answered here. A state that is still on its way may ask it once more. */
  let answered = '';
  /** Counts the listings asked for: only the newest counts. */
  let requests = 0;

  function close(): void {
    requests++;
    left = shown?.place ?? left;
    shown?.overlay.close();
    shown = undefined;
  }

  function open(dialog: NativeDialog): void {
    const { id, kind, title, message, defaultFolder, newFolder } = dialog;
    const isBrowsing = kind === 'browse';
    const place: Place = left?.id === id ? left : { id, folder: defaultFolder, name: newFolder ?? '' };
    const path = make('p', { className: 'web-folder-path' });
    const list = make('div', { className: 'web-folders' });
    const name = make('input', { type: 'text', placeholder: NEW_FOLDER, ariaLabel: NEW_FOLDER, value: place.name });
    const isShown = () => shown?.place === place;
    const [whenMade, whenEnded] = [createGate(tell), createGate(tell)];
    /** The folder on screen. */
    let here = '';

    /** Turns to a folder. Whatever is pressed next means this one, also while a slow line still owes what is in it. */
    function turnTo(folder: string): void {
      place.folder = folder;
      choose.hidden = isBrowsing || (newFolder !== undefined && folder === defaultFolder);
    }

    async function go(folder: string): Promise<void> {
      const request = ++requests;
      turnTo(folder);
      try {
        const listing = await act<FolderListing>({ action: 'list', folder });
        if (request === requests) draw(listing);
      } catch (error) {
        if (request !== requests) return;
        tell(error);
        turnTo(here || defaultFolder);
        if (!here) list.replaceChildren(button('Volver a intentarlo', () => go(defaultFolder)));
      }
    }

    const end = (action: 'choose' | 'cancel') =>
      whenEnded(async () => {
        await act({ action, id, folder: place.folder });
        answered = id;
        if (isShown()) close();
      });

    const create = () =>
      whenMade(async () => {
        const { folder } = place;
        const wished = name.value.trim();
        const { children } = await act<FolderListing>({ action: 'mkdir', folder, name: wished });
        name.value = '';
        place.name = '';
        const made = children.find((child) => child.name === wished);
        if (!isShown()) return;
        // Whoever is asked for a new folder has it now.
        const isWanted = newFolder !== undefined && folder === defaultFolder;
        await go((isWanted && made?.id) || folder);
        if (isWanted) choose.focus();
      });

    const choose = button('Seleccionar esta carpeta', () => end('choose'));
    const cancel = button('Cancelar', () => end('cancel'));

    function draw({ current, parent, children, files, hasMore }: FolderListing): void {
      here = current.id;
      path.textContent = current.path;
      list.replaceChildren(
        ...(parent ? [button('↑ Carpeta superior', () => go(parent.id))] : []),
        ...children.map((child) => button(`📁 ${child.name}`, () => go(child.id))),
        ...(isBrowsing ? files.map((file) => link(file.name, file.url)) : []),
        ...(hasMore ? [make('p', { textContent: 'Hay más de lo que cabe aquí.' })] : []),
      );
      list.scrollTop = 0;
    }

    name.addEventListener('input', () => {
      place.name = name.value;
    });
    name.addEventListener('keydown', (event) => {
      if (event.key === 'Enter' && !event.isComposing) void create();
    });
    const content = [
      make('h2', { textContent: title }),
      ...(message ? [make('p', { textContent: message })] : []),
      path,
      list,
      name,
      button('Crear carpeta', create),
      choose,
      cancel,
    ];
    const overlay = openOverlay(parts, title, content, () => void end('cancel'));
    shown = { place, overlay };
    if (newFolder !== undefined) {
      name.focus();
      name.select();
    }
    void go(place.folder);
  }

  return {
    follow(asked: NativeDialog | null): void {
      const dialog = asked?.id === answered ? null : asked;
      if (dialog?.id === shown?.place.id) return;
      close();
      if (dialog) open(dialog);
    },
  };
}
