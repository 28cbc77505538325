/*
 * Records each notification, then tries to show it through the front window and, failing that,
 * through notify-send. The id given in show() goes to the window and comes back with a click,
 * which finds its callback in the history.
 */
import { attemptAsync } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import type { Notifications } from '../../surfaces.ts';
import type { SurfaceHost } from '../host.ts';
import { remember } from './history.ts';
import { desktopProgram, launch } from './programs.ts';
import type { Worlds } from './worlds.ts';

export interface NotificationControl {
  notifications(): { title: string; body: string }[];
}

const LONGEST_TEXT = 2_000;

export function createNotifications(
  host: SurfaceHost,
  worlds: Worlds,
  onlyRecords: () => boolean,
): { notifications: Notifications; control: NotificationControl } {
  const history: { id: number; title: string; body: string; onClick?: () => void }[] = [];
  let count = 0;

  worlds.onEach((world) =>
    world.on('notification-click', ({ id }) => history.find((shown) => shown.id === id)?.onClick?.()),
  );

  // The browser comes first, because only it tells of a click.
  async function deliver(id: number, title: string, body: string): Promise<boolean> {
    if (await attemptAsync(() => worlds.front()?.ask('notify', id, title, body))) return true;
    const program = desktopProgram(host.services, 'notify-send');
    // The ampersand goes first, or the one in a fresh "&lt;" would be escaped again. "<b>" becomes
    // "&lt;b>".
    const withoutMarkup = body.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    if (!program) return false;
    return (await launch(host.services, program, [`--app-name=${APP_NAME}`, '--', title, withoutMarkup])) === 0;
  }

  return {
    notifications: {
      async show({ title, body, onClick }) {
        const id = ++count;
        // Recorded before the display is checked, so the control also sees what was never shown,
        // and in full length; only delivered texts are cut.
        remember(history, { id, title, body, onClick });
        if (!host.hasDisplay || onlyRecords()) return false;
        const delivered = attemptAsync(() => deliver(id, title.slice(0, LONGEST_TEXT), body.slice(0, LONGEST_TEXT)));
        return (await delivered) === true;
      },
    },
    control: { notifications: () => history.map(({ title, body }) => ({ title, body })) },
  };
}
