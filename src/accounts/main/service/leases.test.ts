import { existsSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openAccountsService } from '../../../../test/accounts-service.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { put } from '../../../../test/files.ts';
import { subscriptionEnvForProvider } from '../credential-env.ts';
import { credencialDeProveedor, inTurnScope, sesionSuscripcion } from '../turn-scope.ts';

const currentFolder = () => sesionSuscripcion()?.dir ?? '';

test('a Codex lease becomes a private configuration and a variable, and only the threads outlive the turn', async () => {
  const { leases, service, runtime, leasedFiles, modes } = await openAccountsService();
  const scope = await leases.inTurn('codex', 'r1', async () => {
    await leases.prepareSubscriptionCredential('gpt-test');
    expect(subscriptionEnvForProvider('codex', modes)).toEqual({
      ZUV_CODEX_SUBSCRIPTION_TOKEN: service.leases[0]?.token,
    });
    expect(leasedFiles()['turnos/r1/codex/config.toml']).toBe(`model = "gpt-test"
model_reasoning_effort = "high"
model_provider = "zuv_subscription"
[model_providers.zuv_subscription]
name = "Telvano subscriptions"
base_url = "https://chatgpt.invalid/backend-api/codex"
env_key = "ZUV_CODEX_SUBSCRIPTION_TOKEN"
wire_api = "responses"
supports_websockets = false
[model_providers.zuv_subscription.http_headers]
"chatgpt-account-id" = "chatgpt-2"
`);
    const modeOf = (path: string) => statSync(join(currentFolder(), path)).mode & 0o777;
    expect(['.', 'codex', 'codex/config.toml'].map(modeOf)).toEqual([0o700, 0o700, 0o600]);
    put(currentFolder(), { 'codex/sessions/thread.jsonl': 'words' });
    return sesionSuscripcion();
  });
  expect(scope?.cred).toBeNull();
  expect(leasedFiles()).toEqual({ 'codex-sesiones/2/thread.jsonl': 'words' });
  expect(readdirSync(join(runtime, 'turnos'))).toEqual([]);
});

test('what the service sends stays inside its TOML string', async () => {
  const { leases, service, leasedFiles } = await openAccountsService();
  service.script('credential', { change: { api_base: 'x"\nnotify = ["sh"]\\\0\x7f\ud800' } });
  await leases.subscriptionsCredential('codex');
  const line = String.raw`base_url = "x\"\nnotify = [\"sh\"]\\\u0000\u007f`;
  expect(leasedFiles()['codex/config.toml']?.split('\n')).toContain(`${line}\ufffd"`);
});

test('turns lease one after the other, and share no folder even when their ids read alike', async () => {
  const { leases, service, leasedFiles } = await openAccountsService();
  const turns = ['a.b', 'a/b', 'A_b'].map((reqId) => {
    const stop = new AbortController();
    const done = leases.inTurn('grok', reqId, async () => {
      await leases.withProviderLock('grok', () => leases.prepareSubscriptionCredential('grok:4'));
      await vi.waitUntil(() => stop.signal.aborted, 30_000);
      return credencialDeProveedor('grok')?.access_token;
    });
    return () => {
      stop.abort();
      return done;
    };
  });
  await expect.poll(() => Object.keys(leasedFiles())).toHaveLength(3);
  expect(Object.keys(leasedFiles())).toContain('turnos/A_b.3/grok.json');
  const tokens = service.leases.map(({ token }) => token);
  for (const end of turns) {
    expect(await end()).toBe(tokens.shift());
    expect(Object.values(leasedFiles()).sort()).toEqual(tokens.toSorted());
  }
  expect(service.overlapped).toBe(false);
});

test('the lock serves in order, survives a failure and a second release, and holds up no other provider', async () => {
  const { leases } = await openAccountsService();
  const order: string[] = [];
  const releaseFirst = await leases.acquireSubscriptionProviderLock('claude');
  const failing = leases.withProviderLock('claude', () => Promise.reject(order.push('failing'))).catch(() => {});
  const third = leases.acquireSubscriptionProviderLock('claude');
  await leases.withProviderLock('codex', () => order.push('codex'));
  releaseFirst();
  const releaseThird = await third;
  releaseFirst();
  const last = leases.withProviderLock('claude', () => order.push('last'));
  await leases.withProviderLock('codex', () => failing);
  order.push('third');
  releaseThird();
  await last;
  expect(order).toEqual(['codex', 'failing', 'third', 'last']);
});

// Codex's file goes through the private write, Grok's through an installer that knows nothing of turns.
test.each(['codex', 'grok'] as const)(
  'work that outlives its %s turn leaves the next of that id alone',
  async (name) => {
    const { leases, service, leasedFiles } = await openAccountsService();
    service.script('credential', { gate: 'late' });
    const { late, scope } = await leases.inTurn(name, 'r1', async () => {
      const late = leases.subscriptionsCredential(name);
      await expect.poll(() => service.requests).toHaveLength(1);
      return { late, scope: sesionSuscripcion() };
    });
    await leases.inTurn(name, 'r1', async () => {
      await leases.subscriptionsCredential(name);
      expect(currentFolder()).toBe(scope?.dir);
      const before = leasedFiles();
      service.open('late');
      await expect(late).rejects.toThrow('subscription_turn_ended');
      inTurnScope(scope, () => {
        leases.clearSubscriptionCredentialFiles(name);
        expect(() => leases.writeSubscriptionFile(join(currentFolder(), 'key'), 'x')).toThrow(
          'subscription_turn_ended',
        );
      });
      await expect(inTurnScope(scope, () => leases.subscriptionsCredential(name))).rejects.toThrow('turn_ended');
      expect([leasedFiles(), scope?.cred, service.requests.length]).toEqual([before, null, 2]);
    });
    expect(leasedFiles()).toEqual({});
  },
);

test.each([
  [true, 'r1'],
  [false, 'r1.2'],
])('a turn does not find what a stopped child of the last has written as it died, removed %s', async (goes, name) => {
  const fs = watchedFs((call) => {
    if (call.name === 'rm' && call.path.endsWith('r1') && !goes) throw systemError('EIO');
  });
  const { leases } = await openAccountsService({ services: { fs } });
  const folder = await leases.inTurn('codex', 'r1', currentFolder);
  mkdirSync(join(folder, 'codex/sessions'), { recursive: true });
  const found = await leases.inTurn('codex', 'r1', () => [basename(currentFolder()), existsSync(currentFolder())]);
  expect(found).toEqual([name, false]);
});

test('a turn that fails leaves neither its credential nor its files', async () => {
  const { leases, leasedFiles } = await openAccountsService();
  const failing = leases.inTurn('grok', 'r1', async () => {
    await leases.subscriptionsCredential('grok');
    throw sesionSuscripcion();
  });
  await expect(failing).rejects.toMatchObject({ cred: null });
  expect(leasedFiles()).toEqual({});
});

test('an exhausted account is exchanged for another, unless the lease is strict', async () => {
  const accounts = [1, 2].map((id) => ({ id, provider: 'claude', exhausted: id === 1 }));
  const { leases } = await openAccountsService({ accounts });
  const lease = (estricta: boolean) => leases.prepareSubscriptionCredential('claude-opus-5', 1, estricta);
  await expect(lease(true)).rejects.toMatchObject({ code: 'zuv_s4_cupo' });
  expect(await lease(false)).toMatchObject({ account_id: '2' });
});

test('a folder that cannot be removed costs neither the answer nor the privacy of the next turn', async () => {
  const fs = watchedFs(({ name, path }) => {
    if (name === 'rm' && path.endsWith('r1')) throw systemError('EIO');
  });
  const { leases, logError } = await openAccountsService({ services: { fs } });
  const first = await leases.inTurn('grok', 'r1', () => leases.subscriptionsCredential('grok').then(currentFolder));
  expect(await leases.inTurn('grok', 'r1', currentFolder)).not.toBe(first);
  expect(logError.mock.calls).toEqual([[`[credenciales] no se pudo borrar la carpeta del turno: ${first}`]]);
});

const NOW = Date.UTC(2026, 0, 1);

test.each([
  [{ expires_at: 1_900_000_000 }, 1_900_000_000_000, undefined],
  [{ expires_at: 1_900_000_000_123, expires_in: 90 }, 1_900_000_000_123, NOW + 90_000],
  [{ expires_in: 30 }, NOW + 60_000, NOW + 30_000],
  [{}, NOW + 300_000, undefined],
])('a credential with %j gets its life', async (life, expiresAt, localExpiry) => {
  const { leases, service } = await openAccountsService();
  service.script('credential', { change: { expires_in: undefined, ...life } });
  const { _zuvExpiresAt, _zuvCaducaLocal } = await leases.subscriptionsCredential('claude');
  expect([_zuvExpiresAt, _zuvCaducaLocal]).toEqual([expiresAt, localExpiry]);
});

test('variables may also come as `cli_env`', async () => {
  const { leases, service, modes } = await openAccountsService();
  service.script('credential', { change: { env: [], cli_env: { ANTHROPIC_API_KEY: 'leased' } } });
  await leases.subscriptionsCredential('claude');
  expect(subscriptionEnvForProvider('claude', modes)).toEqual({ ANTHROPIC_API_KEY: 'leased' });
});

test('a fresh credential is used again unless the lease is forced', async () => {
  const { leases, service, clock } = await openAccountsService();
  const first = await leases.subscriptionsCredential('claude');
  expect(first).toMatchObject({ account_id: '1', email: 'claude-1@example.com' });
  expect(await leases.subscriptionsCredential('claude')).toBe(first);
  await leases.subscriptionsCredential('claude', true);
  await clock.advance(3_540_000);
  await leases.subscriptionsCredential('claude');
  expect(service.requests).toHaveLength(3);
});

test('a turn renews its own account in its last minute, under the lock, and keeps what it has when that fails', async () => {
  const accounts = [1, 2].map((id) => ({ id, provider: 'claude' }));
  const { leases, service, clock } = await openAccountsService({ accounts });
  service.life = 61;
  await leases.inTurn('claude', 'r1', async () => {
    const first = await leases.prepareSubscriptionCredential('claude-opus-5', 2, true);
    await leases.aseguraCredencialFresca();
    await clock.advance(2_000);
    service.script('credential', 'refused');
    await leases.aseguraCredencialFresca();
    expect(credencialDeProveedor('claude')).toBe(first);
    await Promise.all([leases.aseguraCredencialFresca(), leases.aseguraCredencialFresca()]);
    expect(credencialDeProveedor('claude')?.access_token).toBe(service.leases.at(-1)?.token);
  });
  expect([service.requests.map(({ accountId }) => accountId), service.overlapped]).toEqual([[2, 2, 2, 2], false]);
});

test('a request that fails is safe to replay, and tells where to connect a compatible house', async () => {
  const { leases } = await openAccountsService({ accounts: [] });
  const replayable = { code: 'zuv_s4_none', safeToReplay: true, hadAction: false };
  await expect(leases.prepareSubscriptionCredential('glm:5')).rejects.toMatchObject({
    ...replayable,
    message:
      'No hay ninguna cuenta de GLM conectada en Redezod (redezod.invalid/modelos): conéctala allí y vuelve a intentarlo.',
    needsUser: true,
  });
  await expect(leases.subscriptionsCredential('meta')).rejects.toMatchObject({
    ...replayable,
    message: expect.stringContaining('HTTP 404'),
  });
  await expect(leases.prepareSubscriptionCredential('gemini:pro')).rejects.toThrow('unsupported_provider');
});

test('a credential that cannot be installed is neither stored nor called safe to replay', async () => {
  const { leases, service, installers, leasedFiles } = await openAccountsService();
  service.script('credential', { change: { headers: {} } }, { change: { cli_file: undefined } });
  const incomplete = await leases.subscriptionsCredential('codex').catch((failure) => failure);
  expect([incomplete.message, incomplete.safeToReplay]).toEqual([
    'codex_subscription_credential_incomplete',
    undefined,
  ]);
  await leases.subscriptionsCredential('grok');
  installers.meta.install = () => {
    throw new Error('Meta credential is invalid');
  };
  await expect(leases.subscriptionsCredential('meta')).rejects.toThrow('Meta credential is invalid');
  expect([credencialDeProveedor('codex'), credencialDeProveedor('meta'), leasedFiles()]).toEqual([null, null, {}]);
});

test('nothing is leased while the service is off', async () => {
  const { leases, service, settings } = await openAccountsService();
  settings.setEnabled(false);
  expect(await leases.prepareSubscriptionCredential('claude-opus-5')).toBe(false);
  await expect(leases.subscriptionsCredential('claude')).rejects.toThrow('subscriptions_not_configured');
  expect(service.requests).toEqual([]);
});
