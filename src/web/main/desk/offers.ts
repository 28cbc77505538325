import type { Clock } from '../../../base/clock.ts';
import { HOUR } from '../../../base/durations.ts';
import type { LinkEntry, Offer } from '../../records.ts';
import { BACKUPS } from '../gateway/downloads.ts';
import { randomToken } from '../gateway/sessions.ts';
import type { Backups } from '../ports.ts';

const MOST = 100;

/** Keeps what the application opens or copies, until a browser has done it. */
export function createOffers({ now }: Pick<Clock, 'now'>, backups: Pick<Backups, 'has'>) {
  let entries: LinkEntry[] = [];

  const isThere = (entry: LinkEntry) => !('isBackup' in entry) || backups.has(entry.url.slice(BACKUPS.length));

  function trim(): LinkEntry[] {
    entries = entries.filter((entry) => now() - entry.at < HOUR && isThere(entry)).slice(-MOST);
    return entries;
  }

  return {
    list: trim,

    add(offer: Offer): void {
      // A clipboard holds one text.
      if (offer.kind === 'clipboard') entries = entries.filter(({ kind }) => kind !== 'clipboard');
      // The server keeps the last backup alone.
      if ('isBackup' in offer) entries = entries.filter((entry) => !('isBackup' in entry));
      entries = [...entries, { id: randomToken(), at: now(), ...offer }];
      trim();
    },

    remove(id: unknown): void {
      entries = entries.filter((entry) => entry.id !== id);
    },
  };
}
