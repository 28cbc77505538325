import type { LiveChat } from './chat.ts';

/**
 * What a group of a panel's fields holds once the panel gets another chat: all of them but those that `Stays` names.
 * A field in neither place is a type error, so that nobody's leaves something of the old chat in the new one.
 */
export type Fresh<Group, Stays extends keyof Group = never> = { [Key in Exclude<keyof Group, Stays>]: Group[Key] };

/** Gives a panel's fields new values. A function among them ends a wait, and is called before it is replaced. */
export function renew(panel: LiveChat, ...groups: Partial<LiveChat>[]): void {
  const fresh: Partial<LiveChat> = Object.assign({}, ...groups);
  for (const key of Object.keys(fresh) as (keyof LiveChat)[]) {
    const before = panel[key];
    if (typeof before === 'function') before();
  }
  Object.assign(panel, fresh);
}

/** Ends all waits of a panel that is discarded for good. */
export function endAllWaits(panel: LiveChat): void {
  const waits = Object.entries(panel).filter(([, value]) => typeof value === 'function');
  renew(panel, Object.fromEntries(waits.map(([key]) => [key, null])));
}
