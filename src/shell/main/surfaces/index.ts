/*
 * Builds the desktop surfaces of one host and returns them in two halves: the surfaces that the
 * program calls, and one flat control object that plays the user. Menus, trays, dialogs,
 * notifications and the clipboard share one set of tracked worlds, and menus and trays share one
 * menu builder, so roles resolve alike in both. Recording is a single flag kept here, which the
 * notifications and the opener consult.
 */
import type { Surfaces } from '../../index.ts';
import type { SurfaceHost } from '../host.ts';
import { createClipboard } from './clipboard.ts';
import { createDialogs, type DialogControl } from './dialogs.ts';
import { type BuildMenu, buildMenu } from './menu.ts';
import { createMenus, type MenuControl } from './menus.ts';
import { createNotifications, type NotificationControl } from './notifications.ts';
import { createOpener, type OpenerControl } from './opener.ts';
import { createPower, type PowerControl } from './power.ts';
import { standardRoles } from './roles.ts';
import { createTrays, type TrayControl } from './tray.ts';
import { trackWorlds } from './worlds.ts';

/** Plays the user and reads what the user would see. Arguments and results are plain JSON. */
export interface SurfaceControl
  extends DialogControl,
    MenuControl,
    TrayControl,
    NotificationControl,
    OpenerControl,
    PowerControl {
  /** From now on openers and notifications are only recorded: they succeed and start no program. */
  recordOnly(): void;
}

export function createSurfaces(host: SurfaceHost): { surfaces: Surfaces; control: SurfaceControl } {
  const worlds = trackWorlds(host);
  const mac = host.services.platform === 'darwin';
  const roles = standardRoles(() => host.quit(), mac);
  const build: BuildMenu = (items) => buildMenu(items, roles, mac);
  // Goes from false to true through recordOnly() and is never set back.
  let onlyRecords = false;

  const { menus, control: menuControl } = createMenus(worlds, build);
  const { trays, control: trayControl } = createTrays(worlds, build);
  const { dialogs, control: dialogControl } = createDialogs(host, worlds);
  // The flag is passed as a function, because a plain value would be fixed at false here and a
  // later recordOnly() would not reach it.
  const { notifications, control: notificationControl } = createNotifications(host, worlds, () => onlyRecords);
  const { opener, control: openerControl } = createOpener(host, () => onlyRecords);
  const { power, control: powerControl } = createPower(host.services);

  return {
    surfaces: { menus, dialogs, clipboard: createClipboard(worlds), trays, notifications, power, opener },
    control: {
      ...menuControl,
      ...trayControl,
      ...dialogControl,
      ...notificationControl,
      ...openerControl,
      ...powerControl,
      recordOnly() {
        onlyRecords = true;
      },
    },
  };
}
