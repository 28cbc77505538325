import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openAccountsService } from '../../../../test/accounts-service.ts';
import { filesIn } from '../../../../test/files.ts';
import { _subscriptionRuntime, credencialDeProveedor } from '../turn-scope.ts';

type Opened = Awaited<ReturnType<typeof openAccountsService>>;

const NEW_KEY = `zuv_${'n'.repeat(20)}`;
const NOT_CONFIGURED = { ok: false, error: 'subscriptions_not_configured' };
const UNTOUCHED = { enabled: true, configured: false, connectedAt: 0 };

const fileOf = ({ profile }: Opened) => join(profile, 'subscriptions-api.enc');

async function leaseAll({ leases }: Opened): Promise<void> {
  for (const provider of ['claude', 'codex', 'grok', 'meta']) await leases.subscriptionsCredential(provider);
}

function changeKey({ service, invoke }: Opened) {
  service.key = NEW_KEY;
  return invoke('subscriptions:set-key', ` ${NEW_KEY}\n`);
}

const CHANGES: [string, (opened: Opened) => Promise<unknown>][] = [
  ['switching off', ({ invoke }) => invoke('subscriptions:set-enabled', false)],
  ['a new key', changeKey],
];

test('off without a key stays off, and an accepted key switches on and is stored encrypted', async () => {
  const opened = await openAccountsService();
  const { invoke, clock, profile, mirror } = opened;
  rmSync(fileOf(opened));
  expect(await invoke('subscriptions:state')).toEqual(UNTOUCHED);
  expect(await invoke('subscriptions:connect')).toEqual(NOT_CONFIGURED);
  await invoke('subscriptions:set-enabled', false);
  expect(await invoke('subscriptions:state')).toEqual({ ...UNTOUCHED, enabled: false });

  expect(await changeKey(opened)).toEqual({ ok: true, enabled: true, configured: true, connectedAt: clock.now() });
  expect(JSON.stringify(filesIn(profile))).not.toContain(NEW_KEY);
  expect(statSync(fileOf(opened)).mode & 0o777).toBe(0o600);
  expect(mirror.invalida).not.toHaveBeenCalled();
});

test('a malformed, a refused and the stored key change nothing', async () => {
  const opened = await openAccountsService();
  const { invoke, service, leasedFiles } = opened;
  await leaseAll(opened);
  const everything = () => [readFileSync(fileOf(opened)), leasedFiles(), _subscriptionRuntime.size];
  const before = everything();
  for (const key of [NEW_KEY.slice(0, -1), `${NEW_KEY} x`, undefined]) {
    expect(await invoke('subscriptions:set-key', key)).toEqual({ ok: false, error: 'invalid_api_key' });
  }
  expect(await invoke('subscriptions:set-key', service.key)).toMatchObject({ ok: true, connectedAt: 1 });
  expect(service.requests).toHaveLength(4);

  service.script('connect', { status: 401, json: { message: `zuv_s4_key: not ${NEW_KEY} but ${service.key}.` } });
  expect(await invoke('subscriptions:set-key', NEW_KEY)).toEqual({
    ok: false,
    error: 'la API de suscripciones respondió HTTP 401: ••••••: not •••••• but ••••••.',
  });
  expect(everything()).toEqual(before);
});

test('while it is off the service still counts, leases nothing, and checks its stored key again', async () => {
  const { invoke, service, clock } = await openAccountsService();
  expect(await invoke('subscriptions:set-enabled', false)).toEqual({
    enabled: false,
    configured: true,
    connectedAt: 1,
  });
  const providers = { claude: { total: 2, connected: 1, email: 'a@b.c' }, gemini: { total: 1 } };
  service.script('connect', { change: { providers, checked_at: 5 } }, { change: { checked_at: undefined } });
  expect(await invoke('subscriptions:connect')).toEqual({
    ok: true,
    connected: true,
    providers: { claude: { connected: 1, total: 2, paused: 0 } },
    checkedAt: 5000,
  });
  expect(await invoke('subscriptions:connect')).toMatchObject({ checkedAt: clock.now() });
  expect(await invoke('subscriptions:credential', 'claude')).toEqual(NOT_CONFIGURED);
  expect(await invoke('subscriptions:set-key', service.key)).toMatchObject({ ok: true, enabled: true });
  expect(service.requests.map(({ route }) => route)).toEqual(['connect', 'connect', 'connect']);
});

test('a trial lease shows no secret and is kept nowhere', async () => {
  const { invoke, leasedFiles } = await openAccountsService();
  const view = { provider: 'codex', accountId: '2', email: 'codex-2@example.com', expiresAt: 0, expiresIn: 3600 };
  expect(await invoke('subscriptions:credential', 'codex')).toEqual({
    ok: true,
    credential: { ...view, available: true },
  });
  expect([_subscriptionRuntime.size, leasedFiles()]).toEqual([0, {}]);
  expect(await invoke('subscriptions:credential', 'gemini')).toEqual({ ok: false, error: 'unsupported_provider' });
});

test.each(CHANGES)('%s removes the shared credentials, but not those of a running turn', async (_name, change) => {
  const opened = await openAccountsService();
  const { leases, leasedFiles } = opened;
  await leaseAll(opened);
  await leases.inTurn('grok', 'r1', async () => {
    const own = await leases.subscriptionsCredential('grok');
    await change(opened);
    expect([_subscriptionRuntime.size, leasedFiles()]).toEqual([0, { 'turnos/r1/grok.json': own.access_token }]);
    expect(credencialDeProveedor('grok')).toBe(own);
  });
});

test.each(CHANGES)('after %s, a lease in flight serves its turn but not the process', async (_name, change) => {
  const opened = await openAccountsService();
  const { leases, service, leasedFiles } = opened;
  service.script('credential', { gate: 'late' }, { gate: 'late' }, { gate: 'late' });
  const lease = () => leases.subscriptionsCredential('grok');
  const outcomes = Promise.allSettled([
    lease(),
    leases.inTurn('grok', 'r1', lease),
    leases.inTurn('claude', 'r2', lease),
  ]);
  await expect.poll(() => service.requests).toHaveLength(3);
  const { key } = service;
  await change(opened);
  service.key = key;
  service.open('late');
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'rejected']);
  expect([service.leases.length, _subscriptionRuntime.size, leasedFiles()]).toEqual([3, 0, {}]);
});

test('a lease of the old key that lands while the change waits for a lock leaves no file', async () => {
  const opened = await openAccountsService();
  const { leases, service, leasedFiles } = opened;
  await leases.subscriptionsCredential('grok');
  const release = await leases.acquireSubscriptionProviderLock('meta');
  service.script('connect', { json: { accounts: [] } });
  const changed = opened.invoke('subscriptions:set-key', NEW_KEY);
  await expect.poll(leasedFiles).toEqual({});
  await leases.withProviderLock('grok', () => leases.subscriptionsCredential('grok'));
  release();
  expect(await changed).toMatchObject({ ok: true });
  expect([_subscriptionRuntime.size, leasedFiles()]).toEqual([0, {}]);
});

test.each<[string, (opened: Opened) => void]>([
  ['cut short', (opened) => writeFileSync(fileOf(opened), readFileSync(fileOf(opened)).subarray(0, -1))],
  ['of the keychain', (opened) => writeFileSync(fileOf(opened), 'v10 older format')],
  ['no JSON', (opened) => opened.secrets.writeEncStore(fileOf(opened), `{"key":"${NEW_KEY}`)],
  ['with a broken key', (opened) => opened.secrets.writeEncStore(fileOf(opened), '{"enabled":false,"key":"zuv_x"}')],
])('the switch never writes over a file %s, but an accepted key does', async (_name, damage) => {
  const opened = await openAccountsService();
  damage(opened);
  const bytes = readFileSync(fileOf(opened));
  expect(await opened.invoke('subscriptions:state')).toEqual(UNTOUCHED);
  await expect(opened.invoke('subscriptions:set-enabled', false)).rejects.toThrow();
  expect(readFileSync(fileOf(opened))).toEqual(bytes);
  expect(await changeKey(opened)).toMatchObject({ ok: true, configured: true });
});

test('on the local platform a change comes into force between invalidating the mirror and renewing it', async () => {
  const { invoke, mirror, settings } = await openAccountsService({ modes: { ZUV_LOCAL: true } });
  const seen: boolean[] = [];
  const fail = () => {
    seen.push(settings.loadSubscriptionsState().enabled);
    throw new Error('keychain locked');
  };
  mirror.invalida.mockImplementationOnce(fail);
  mirror.clave.mockImplementationOnce(fail);
  await expect(invoke('subscriptions:set-enabled', false)).rejects.toThrow('keychain locked');
  expect(await invoke('subscriptions:state')).toMatchObject({ enabled: true });
  expect(await invoke('subscriptions:set-enabled', false)).toMatchObject({ enabled: false });
  expect(seen).toEqual([true, false]);
  expect(mirror.clave).toHaveBeenLastCalledWith(settings.loadSubscriptionsState());
});
