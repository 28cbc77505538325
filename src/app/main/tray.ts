/*
 * Creates the tray icon with its menu and connects it to the window and to the busy state. A click
 * on the icon and the first menu item share one action, which shows the interface.
 */
import type { TrayIcon } from '../../accounts/main/tray/index.ts';
import { READY } from '../../accounts/main/tray/texts.ts';
import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { Tray } from '../../shell/index.ts';
import { showInterface } from './lifecycle.ts';
import { QUIT, SEPARATOR, tellingPage } from './menu-items.ts';

export interface TrayPorts {
  showUi(): void;
  icon: Pick<TrayIcon, 'idleImage' | 'attach' | 'showBusy'>;
}

export function createTray(context: MainContext, ports: TrayPorts): Tray {
  const show = () => showInterface(context, ports);
  // With ZUV_LOCAL on, the menu keeps this item's label but swaps its click for the plain showing
  // of the interface.
  const settings = tellingPage(context)('Ajustes…', 'open-settings', 'telegram');
  const tray = context.shell.trays.create(ports.icon.idleImage());
  tray.setTooltip(READY);
  tray.onClick(show);
  tray.setMenu([
    { label: `Mostrar ${APP_NAME}`, click: show },
    context.modes.ZUV_LOCAL ? { ...settings, click: show } : settings,
    SEPARATOR,
    QUIT,
  ]);
  context.registry.on('tray:busy', (busy) => ports.icon.showBusy(Boolean(busy)));
  // Hands over the finished tray, so the icon's owner can change its image from then on.
  ports.icon.attach(tray);
  return tray;
}
