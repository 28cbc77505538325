// The settings window's half: the link key, the switch, and the linked chats.
import { randomBytes } from 'node:crypto';
import { createQueue } from '../../base/queue.ts';
import type { TelegramChange, TelegramState } from '../channels.ts';
import { type Configuration, linkedChats } from '../configuration.ts';
import { waits } from '../waits.ts';
import type { Installation } from './installation.ts';
import type { Relay } from './relay.ts';
import type { Store } from './stores.ts';
import { tgApiHash, type Updates } from './updates.ts';

type Changed = TelegramState & ({ ok: true } | { ok: false; error: string });

function tgNewKey(): string {
  const signs = randomBytes(18)
    .toString('base64')
    .replace(/[^A-Za-z0-9]/g, '');
  return `${signs.slice(0, 24)}ZUV`;
}

/** Drops what only older versions use. Their files held the token of a bot of one's own. */
const withoutOldFields = ({ token: _, offset: __, ...settings }: Configuration): Configuration => settings;

const withNewKey = (settings: Configuration): Configuration => ({
  ...withoutOldFields(settings),
  apiKey: tgNewKey(),
  allowed: [],
  esperandoClave: [],
});

export function createSettings(
  configuration: Store<Configuration>,
  installation: Installation,
  relay: Relay,
  updates: Updates,
  bot: string,
) {
  const inTurn = createQueue();

  function stateOf(settings: Configuration): TelegramState {
    return {
      enabled: installation.isOnHere(settings),
      elsewhere: installation.isOnElsewhere(settings),
      missing: relay.fault(),
      apiKey: settings.apiKey ?? '',
      allowed: linkedChats(settings),
      bot,
      listo: updates.isReached(),
    };
  }

  const refused = (error: string, settings: Configuration): Changed => ({
    ...stateOf(settings),
    ok: false,
    error,
    listo: false,
  });

  function tgGet(): Changed {
    if (!configuration.read().apiKey && !configuration.change(withNewKey)) return refused('not_saved', {});
    const settings = configuration.read();
    // It rests after another installation had it, and a sync client may have brought the settings back.
    if (installation.isOnHere(settings)) updates.tgStart();
    return { ok: true, ...stateOf(settings) };
  }

  async function set({ enabled, clearAllowed, nuevaClave }: TelegramChange): Promise<Changed> {
    const { apiKey } = configuration.read();
    if (apiKey && (clearAllowed || nuevaClave)) {
      const body = { apiHash: tgApiHash(apiKey), revokeApi: Boolean(nuevaClave) };
      const { ok, error } = await relay.ask('unlink', body, waits.relayQuestion);
      if (!ok) return refused(error || 'offline', configuration.read());
    }
    const id = enabled ? installation.id() : '';
    const isSaved =
      (!enabled || id !== '') &&
      configuration.change((settings) => {
        const next = nuevaClave || !settings.apiKey ? withNewKey(settings) : withoutOldFields(settings);
        if (clearAllowed) next.allowed = [];
        if (enabled) return { ...next, enabled, installation: id };
        // The box is empty too while another installation has the bridge. That says nothing about the other one.
        return enabled === false && !installation.isOnElsewhere(settings) ? { ...next, enabled } : next;
      });
    const settings = configuration.read();
    if (!isSaved) return refused('not_saved', settings);
    if (!installation.isOnHere(settings)) updates.tgStop();
    else {
      // An answer that is on its way may still name the chats that were unlinked.
      if (clearAllowed || settings.apiKey !== apiKey) updates.invalidate();
      updates.tgStart();
    }
    return { ok: true, ...stateOf(settings) };
  }

  return { tgGet, tgSet: (change: TelegramChange) => inTurn(() => set(change)) };
}
