/*
 * Supplies the menu items that several menus share, and a maker of items whose click sends one
 * message to the page.
 */
import { APP_NAME } from '../../base/product.ts';
import type { EventArgs, Events } from '../../bridge/channels.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { MenuItem } from '../../shell/index.ts';

export const SEPARATOR: MenuItem = { type: 'separator' };

export const QUIT: MenuItem = { label: `Salir de ${APP_NAME}`, role: 'quit' };

/** Makes the items that only tell the page what to open. */
export function tellingPage(context: MainContext) {
  // The type parameter ties the values to the channel, so a wrong argument fails to compile.
  return <C extends keyof Events>(label: string, channel: C, ...value: EventArgs<C>): MenuItem => ({
    label,
    click: () => context.sendToPage(channel, ...value),
  });
}
