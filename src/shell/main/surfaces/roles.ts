import { attemptAsync } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { CARRIER_KEYS } from '../../surface-messages.ts';
import type { MenuItem, MenuRole } from '../../surfaces.ts';
import { runEditCommand, type World } from './worlds.ts';

/** Does what an item is for. Gets the window in which it was chosen, when there is one. */
export type Action = (world: World | undefined) => void;

export interface StandardItem extends MenuItem {
  submenu?: StandardItem[];
  action?: Action;
  /** The browser acts on these keys by itself; the menu only shows them. */
  browserKeys?: boolean;
}

export type Roles = Record<MenuRole, StandardItem>;

interface Modifiers {
  mac: boolean;
  shift?: boolean;
}

function inWindow(label: string, accelerator: string, act: (world: World) => unknown): StandardItem {
  return { label, accelerator, action: (world) => void attemptAsync(() => world && act(world)) };
}

function edit(label: string, accelerator: string, command: string): StandardItem {
  const run = (world: World) => runEditCommand(world, CARRIER_KEYS.edit, command);
  return { ...inWindow(label, accelerator, run), browserKeys: true };
}

/**
 * An item that presses its very keys in the page, which may have something of its own to undo or to select. The rest is
 * the browser's. They come without a `code`: a shortcut that the user recorded is a place on the keyboard, and must not
 * be pressed here.
 */
function typed(label: string, letter: 'A' | 'Z', command: string, { mac, shift = false }: Modifiers): StandardItem {
  const modifiers = (mac ? 4 : 2) + (shift ? 8 : 0);
  const press = { windowsVirtualKeyCode: letter.charCodeAt(0), modifiers };
  const run = (world: World) => runEditCommand(world, shift ? letter : letter.toLowerCase(), command, press);
  return { ...inWindow(label, `CmdOrCtrl+${shift ? 'Shift+' : ''}${letter}`, run), browserKeys: true };
}

async function toggleState(world: World, state: 'minimized' | 'fullscreen'): Promise<void> {
  type Found = { windowId: number; bounds: { windowState: string } };
  const { windowId, bounds } = await world.command<Found>('Browser.getWindowForTarget');
  const windowState = bounds.windowState === 'fullscreen' ? 'normal' : state;
  await world.command('Browser.setWindowBounds', { windowId, bounds: { windowState } });
}

export function standardRoles(quit: () => void, mac: boolean): Roles {
  return {
    undo: typed('Deshacer', 'Z', 'undo', { mac }),
    redo: typed('Rehacer', 'Z', 'redo', { mac, shift: true }),
    cut: edit('Cortar', 'CmdOrCtrl+X', 'cut'),
    copy: edit('Copiar', 'CmdOrCtrl+C', 'copy'),
    paste: edit('Pegar', 'CmdOrCtrl+V', 'paste'),
    selectAll: typed('Seleccionar todo', 'A', 'selectAll', { mac }),
    quit: { label: `Salir de ${APP_NAME}`, accelerator: 'CmdOrCtrl+Q', action: () => quit() },
    appMenu: { label: APP_NAME, submenu: [{ role: 'quit' }] },
    editMenu: {
      label: 'Edición',
      submenu: [
        { role: 'undo' },
        { role: 'redo' },
        { type: 'separator' },
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    viewMenu: {
      label: 'Ver',
      submenu: [
        inWindow('Recargar', 'CmdOrCtrl+R', ({ window }) => window.reload()),
        inWindow('Pantalla completa', 'F11', (world) => toggleState(world, 'fullscreen')),
      ],
    },
    windowMenu: {
      label: 'Ventana',
      submenu: [
        inWindow('Minimizar', 'CmdOrCtrl+M', (world) => toggleState(world, 'minimized')),
        inWindow('Cerrar', 'CmdOrCtrl+W', ({ window }) => window.close()),
      ],
    },
  };
}
