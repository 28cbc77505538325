import type { Permission } from '../window.ts';
import type { Session } from './pipe.ts';

// Full screen and pointer lock need a click and no grant.
const IN_THE_PROTOCOL: Record<Permission, string[]> = {
  'clipboard-read': ['clipboardReadWrite'],
  'clipboard-sanitized-write': ['clipboardSanitizedWrite'],
  notifications: ['notifications'],
  media: ['audioCapture', 'videoCapture'],
  'display-capture': ['displayCapture'],
  fullscreen: [],
  pointerLock: [],
};

/** Grants each origin its permissions. A grant refuses, without a question, all that it does not name. */
export function grantOnly(browser: Session, granted: ReadonlyMap<string, Iterable<Permission>>): void {
  browser.tell('Browser.grantPermissions', { permissions: [] });
  for (const [origin, allowed] of granted) {
    const permissions = [...allowed].flatMap((permission) => IN_THE_PROTOCOL[permission]);
    browser.tell('Browser.grantPermissions', { permissions, origin });
  }
}
