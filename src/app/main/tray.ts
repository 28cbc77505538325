import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { Tray, TrayImage } from '../../shell/index.ts';
import { showInterface } from './lifecycle.ts';
import { QUIT, SEPARATOR, tellingPage } from './menu-items.ts';

export interface TrayPorts {
  showUi(): void;
  idleImage(): TrayImage;
  /** Stores the busy state and redraws the icon. */
  showBusy(tray: Tray, busy: boolean): void;
}

const tooltip = (busy: boolean) => `${APP_NAME} — ${busy ? 'pensando…' : 'listo'}`;

export function createTray(context: MainContext, ports: TrayPorts): Tray {
  const show = () => showInterface(context, ports);
  const settings = tellingPage(context)('Ajustes…', 'open-settings', 'telegram');
  const tray = context.shell.trays.create(ports.idleImage());
  tray.setTooltip(tooltip(false));
  tray.onClick(show);
  tray.setMenu([
    { label: `Mostrar ${APP_NAME}`, click: show },
    context.modes.ZUV_LOCAL ? { ...settings, click: show } : settings,
    SEPARATOR,
    QUIT,
  ]);
  context.registry.on('tray:busy', (busy) => {
    ports.showBusy(tray, Boolean(busy));
    tray.setTooltip(tooltip(Boolean(busy)));
  });
  return tray;
}
