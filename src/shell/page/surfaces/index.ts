import { listenOn, type PageTools, TOOLS, type ToMain, type ToPage } from '../../surface-messages.ts';
import type { Link } from '../link.ts';
import { clipboardTools } from './clipboard.ts';
import { createDialog } from './dialog.ts';
import { routeKeys } from './keys.ts';
import { createLayer } from './layer.ts';
import { createMenus } from './menus.ts';
import { routePointer } from './pointer.ts';

/**
 * Starts menus, dialogs, tray and clipboard. Must run before any script of the page: its listeners have to be the
 * window's first.
 */
export function startSurfaces(link: Link): void {
  const on = listenOn<ToPage>(link);
  const post = (message: ToMain) => link.post(message);

  const tools: PageTools = {
    ...clipboardTools(),
    notify(id, title, body) {
      if (Notification.permission !== 'granted') return false;
      new Notification(title, { body }).onclick = () => post({ surface: 'notification-click', id });
      return true;
    },
  };
  Object.assign(globalThis, { [TOOLS]: tools });

  const layer = createLayer();
  const menus = link.bare ? undefined : createMenus(layer, link.menuBar, on, post);
  const dialog = createDialog(layer, { bare: link.bare, on, post, onOpen: () => menus?.leave() });
  routePointer(layer, dialog, menus);
  routeKeys(layer, dialog, menus);
}
