import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { createCodexSessions } from '../src/accounts/main/codex-home/sessions.ts';
import type { CredentialInstaller } from '../src/accounts/main/ports.ts';
import {
  createLeases,
  createServiceClient,
  createServiceSettings,
  registerServiceChannels,
} from '../src/accounts/main/service/index.ts';
import { _subscriptionRuntime, subscriptionsFolder } from '../src/accounts/main/turn-scope.ts';
import { httpsClient } from '../src/base/main/https.ts';
import { createSecrets } from '../src/vault/main/index.ts';
import { testContext } from './context.ts';
import { put, treeOf } from './files.ts';
import { type StandinAccount, startAccountsService } from './standins/accounts.ts';

const fileInstaller = (name: string): CredentialInstaller => ({
  install: ({ access_token }, baseDir) => put(baseDir, { [name]: access_token }),
  clear: (baseDir) => rmSync(join(baseDir, name), { force: true }),
});

const ONE_OF_EACH = ['claude', 'codex', 'grok', 'meta'].map((provider, index) => ({ id: index + 1, provider }));

/** Client, settings, leases and channels over the stand-in accounts service, which is switched on. */
export async function openAccountsService(
  options: Parameters<typeof testContext>[0] & { accounts?: StandinAccount[] } = {},
) {
  const service = await startAccountsService({ accounts: options.accounts ?? structuredClone(ONE_OF_EACH) });
  const context = testContext({ ...options, services: { https: httpsClient, ...options.services } });
  context.world.env.QOR_MODELOS_LOCAL = service.origin;
  onTestFinished(() => _subscriptionRuntime.clear());

  const secrets = createSecrets(context, { vaultFile: () => null, rootIsThere: () => true });
  const mirror = { invalida: vi.fn(), clave: vi.fn() };
  const installers = { grok: fileInstaller('grok.json'), meta: fileInstaller('meta.json') };
  const client = createServiceClient(context);
  const settings = createServiceSettings(context, { secrets, mirror });
  const leases = createLeases(context, {
    client,
    settings,
    installers,
    codexHome: { ...createCodexSessions(context), leasedCodexModel: () => ({ model: 'gpt-test', effort: 'high' }) },
  });
  registerServiceChannels(context, { client, settings, leases });
  settings.saveSubscriptionsState({ enabled: true, key: service.key, connectedAt: 1 });

  const runtime = subscriptionsFolder(context.profile);
  const leasedFiles = () => treeOf(runtime);
  return { ...context, service, secrets, mirror, installers, client, settings, leases, runtime, leasedFiles };
}
