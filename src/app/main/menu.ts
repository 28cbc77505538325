/*
 * Builds the application menu and hands it to the shell. The local mode gets the standard menus;
 * any other mode gets the Spanish ones. Their items either carry a role, send a message to the
 * page, or call into the main process through the ports, as the change of the data folder does.
 */
import { APP_NAME } from '../../base/product.ts';
import type { MenuItem } from '../../shell/index.ts';
import { type AccountPorts, accountsMenu } from './accounts-menu.ts';
import { type ChangeRootPorts, changeDataRoot } from './change-root.ts';
import type { AppContext } from './context.ts';
import { EDIT_MENU } from './edit-menu.ts';
import { QUIT, SEPARATOR, tellingPage } from './menu-items.ts';

export type MenuPorts = AccountPorts & ChangeRootPorts;

/**
 * Roles alone, with no labels, clicks or messages to the page from here.
 */
const STANDARD_MENUS: MenuItem[] = [
  { role: 'appMenu' },
  { role: 'editMenu' },
  { role: 'viewMenu' },
  { role: 'windowMenu' },
];

/**
 * Reads the version, the shortcut for a new panel and the accounts at the moment of the call. A
 * later change of `newPanelAccel` therefore shows only once `buildAppMenu` has run again.
 */
function ownMenus(context: AppContext, ports: MenuPorts): MenuItem[] {
  // An item from `tell` has just a label and a click. Where a shortcut is wanted, the item is
  // spread into a new object that adds `accelerator`.
  const tell = tellingPage(context);
  return [
    {
      label: APP_NAME,
      submenu: [
        { label: `${APP_NAME} ${context.services.version}`, enabled: false },
        SEPARATOR,
        { label: `Cambiar carpeta de ${APP_NAME}…`, click: () => changeDataRoot(context, ports) },
        SEPARATOR,
        QUIT,
      ],
    },
    {
      label: 'Espacio de trabajo',
      submenu: [
        { ...tell('Nuevo espacio de trabajo', 'menu:ws', 'new'), accelerator: 'CmdOrCtrl+Shift+N' },
        tell('Renombrar espacio de trabajo', 'menu:ws', 'rename'),
        SEPARATOR,
        tell('Skills (este espacio)', 'menu:ws', 'skills'),
        tell('Loops (este espacio)', 'menu:ws', 'loops'),
        tell('Vault (este espacio)', 'menu:ws', 'vault'),
        SEPARATOR,
        tell('Eliminar espacio de trabajo', 'menu:ws', 'delete'),
      ],
    },
    { label: 'Edición', submenu: EDIT_MENU },
    {
      label: 'Ventana',
      submenu: [
        { ...tell('Abrir nuevo panel de chat', 'menu:new-panel'), accelerator: context.frame.newPanelAccel },
        tell('Restablecer tamaños de chat', 'menu:reset-sizes'),
      ],
    },
    {
      label: 'Ajustes',
      submenu: [
        { ...tell('Telegram', 'open-settings', 'telegram'), accelerator: 'CmdOrCtrl+,' },
        tell('Atajos', 'open-settings', 'shortcuts'),
        SEPARATOR,
        {
          label: 'Importar',
          submenu: [tell('VS Code / Claude Code', 'open-import', 'claude'), tell('Cursor', 'open-import', 'cursor')],
        },
        tell('Exportar…', 'zuv:do-export'),
      ],
    },
    { label: 'Cuentas', submenu: accountsMenu(context, ports) },
  ];
}

export function buildAppMenu(context: AppContext, ports: MenuPorts): void {
  // The ports go unused in local mode, since the standard menus need none.
  context.shell.menus.setApplicationMenu(context.modes.ZUV_LOCAL ? STANDARD_MENUS : ownMenus(context, ports));
}
