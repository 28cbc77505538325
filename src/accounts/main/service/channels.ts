// The page's five channels. Neither the key nor an account nor a token leaves through them.
import type { Answer } from '../../../base/answer.ts';
import { numberOf, recordOf, textOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { isProvider } from '../../providers.ts';
import type { AccountListing, ConnectionSummary } from '../../records.ts';
import type { ServiceClient } from './client.ts';
import { normalizeCredential, safeCredentialView } from './credential.ts';
import { hideAnyKey, requireKey, validateApiKey } from './key.ts';
import type { Leases } from './leases.ts';
import type { ServiceSettings } from './settings.ts';

interface ChannelPorts {
  client: Pick<ServiceClient, 'listAccounts' | 'requestCredential'>;
  settings: ServiceSettings;
  leases: Pick<Leases, 'clearAllSubscriptionCredentialFiles' | 'dropSharedCredentials'>;
}

async function answerOf<Data>(unexplained: string, work: () => Promise<Data>): Promise<Answer<Data>> {
  try {
    return { ok: true, ...(await work()) };
  } catch (failure) {
    return { ok: false, error: hideAnyKey(textOf(recordOf(failure).message) || unexplained) };
  }
}

function summaryOf(listing: AccountListing, now: number): ConnectionSummary {
  const providers: ConnectionSummary['providers'] = {};
  for (const [name, counts] of Object.entries(recordOf(listing.providers))) {
    if (!isProvider(name)) continue;
    const { connected, total, paused } = recordOf(counts);
    providers[name] = { connected: numberOf(connected), total: numberOf(total), paused: numberOf(paused) };
  }
  return { connected: Boolean(listing.connected), providers, checkedAt: numberOf(listing.checked_at) * 1000 || now };
}

export function registerServiceChannels({ registry, services: { clock } }: MainContext, ports: ChannelPorts): void {
  async function useKey(key: string): Promise<void> {
    // The web gateway may send the same change again.
    if (ports.settings.activeKey() === key) return;
    await ports.client.listAccounts(key);
    await ports.leases.clearAllSubscriptionCredentialFiles();
    ports.settings.saveSubscriptionsState({ enabled: true, key, connectedAt: clock.now() });
    ports.leases.dropSharedCredentials();
  }

  registry.handle('subscriptions:state', () => ports.settings.subscriptionsSafeState());
  registry.handle('subscriptions:set-enabled', async (enabled) => {
    ports.settings.setEnabled(enabled !== false);
    if (!ports.settings.activeKey()) {
      ports.leases.dropSharedCredentials();
      await ports.leases.clearAllSubscriptionCredentialFiles();
    }
    return ports.settings.subscriptionsSafeState();
  });
  registry.handle('subscriptions:set-key', (key) =>
    answerOf('connection_failed', async () => {
      await useKey(validateApiKey(key));
      return ports.settings.subscriptionsSafeState();
    }),
  );
  registry.handle('subscriptions:connect', () =>
    answerOf('connection_failed', async () => {
      const listing = await ports.client.listAccounts(requireKey(ports.settings.loadSubscriptionsState().key));
      return summaryOf(listing, clock.now());
    }),
  );
  registry.handle('subscriptions:credential', (provider) =>
    answerOf('credential_unavailable', async () => {
      const leased = await ports.client.requestCredential(provider, requireKey(ports.settings.activeKey()));
      return { credential: safeCredentialView(normalizeCredential(leased)) };
    }),
  );
}
