import { attempt } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { OutboxEntry } from '../channels.ts';
import { mergeOutboxes, tgOutValid } from '../outbox.ts';
import type { Stores } from './stores.ts';

/**
 * Keeps the page's replies on their way, and the names of those of which a piece may have arrived. Each call answers
 * once that is on disk.
 */
export function registerOutbox({ services, registry }: MainContext, { outbox, quarantine }: Stores): void {
  /** The outbox as the page knows it. */
  let known: OutboxEntry[] = [];

  function load(): OutboxEntry[] {
    const uncertain = new Set(quarantine.read());
    known = outbox.read();
    return known.map((entry) =>
      uncertain.has(entry.id) ? { ...entry, ambiguousAt: entry.ambiguousAt ?? services.clock.now() } : entry,
    );
  }

  function save(entries: unknown): boolean {
    const isSaved = tgOutValid(entries) && outbox.change((stored) => mergeOutboxes(known, entries, stored));
    if (isSaved) known = entries;
    return isSaved;
  }

  registry.handleSync('tg:out-load', () => attempt(load) ?? { ok: false, error: 'telegram_out_unavailable' });
  registry.handleSync('tg:out-save', save);
  registry.handleSync(
    'tg:out-quarantine',
    (id) => typeof id === 'string' && id !== '' && quarantine.change((ids) => (ids.includes(id) ? ids : [...ids, id])),
  );
  registry.handleSync(
    'tg:out-unquarantine',
    (ids) => Array.isArray(ids) && quarantine.change((stored) => stored.filter((id) => !ids.includes(id))),
  );
}
