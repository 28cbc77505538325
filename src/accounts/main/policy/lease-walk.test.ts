import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { startAccountsService } from '../../../../test/standins/accounts.ts';
import { MINUTE } from '../../../base/durations.ts';
import { httpsClient } from '../../../base/main/https.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { subscriptionCodexHome } from '../cli-homes.ts';
import { createQuota } from '../quota/index.ts';
import { createLeases, createServiceClient, type ServiceClient } from '../service/index.ts';
import { STRANGER_LISTENS } from '../service/listener.ts';
import { credencialDeProveedor } from '../turn-scope.ts';
import { createSessionPolicy } from './index.ts';

const MODEL = 'claude-opus-5';

function assemble(
  context: MainContext,
  client: Pick<ServiceClient, 'listAccounts' | 'requestCredential'>,
  key: string,
) {
  const settings = { activeKey: vi.fn(() => key) };
  const installer = { install() {}, clear() {} };
  const leases = createLeases(context, {
    client,
    settings,
    codexHome: { leasedCodexModel: () => ({ model: 'gpt', effort: 'high' }), enlazaSesionesCodex: () => true },
    installers: { grok: installer, meta: installer },
  });
  const quota = createQuota(context, { client, settings, leases });
  return { ...settings, leases, quota, policy: createSessionPolicy(context, { leases, quota }) };
}

const FAILURES = {
  busy: { code: 'http_503', status: 503, transitorio: true },
  spent: { code: 'zuv_s4_cupo', status: 503 },
  gone: { code: 'zuv_s4_none', status: 404 },
  refused: { code: 'zuv_s4_api_auth', status: 401 },
  stranger: { code: STRANGER_LISTENS, status: 0 },
  down: { code: 'ECONNREFUSED', status: 0, transitorio: true, transporte: true },
};
type Outcome = keyof typeof FAILURES | 'ok';

const UNHEARD = Object.assign(new Error('timeout'), { transporte: true });

/** Each account, 0 for the service's choice, gives its outcomes in order and then repeats the last. */
function setUp(listed: number[], script: Record<number, Outcome[]>) {
  const context = testContext();
  const { clock, profile } = context;
  const asked: string[] = [];
  const listing = { accounts: listed.map((id) => ({ id, provider: 'claude', status: 'conectada', paused: false })) };
  const listAccounts = vi.fn(async () => listing);
  const requestCredential: ServiceClient['requestCredential'] = async (provider, _key, _attempts, id, strict) => {
    expect(strict).toBe(true);
    asked.push(`${id}@${clock.monotonic() / 1000}`);
    const outcomes = script[Number(id)] ?? ['spent'];
    const outcome = (outcomes.length > 1 ? outcomes.shift() : outcomes[0]) ?? 'ok';
    if (outcome !== 'ok') throw Object.assign(new Error(`${outcome} ${id}`), FAILURES[outcome]);
    return { provider, access_token: 'token', account_id: id || 99 };
  };
  const parts = assemble(context, { listAccounts, requestCredential }, 'key');
  const { leases, policy } = parts;
  const tried = new Set<string>();
  const stopped = vi.fn(() => false);

  /** Settles with the account whose credential the turn holds, or with the failure's message. */
  function lease(account: number, pinned = 0): Promise<number | string> {
    const work = async () => {
      const served = await policy
        .leaseForTurn(MODEL, account)
        .catch((failure) => policy.leaseTrasFallo(MODEL, 'claude', account, failure, tried, stopped, pinned));
      expect(credencialDeProveedor('claude')?.account_id).toBe(String(served));
      return served;
    };
    return leases.inTurn('claude', 'r1', work).catch((failure) => failure.message);
  }

  async function leaseToTheEnd(account: number, pinned = 0) {
    const outcome = lease(account, pinned);
    await clock.advance(2 * MINUTE);
    return outcome;
  }

  const marked = () => [...parts.quota.saturadasDe('claude', MODEL)].join(' ');
  return { ...parts, clock, profile, asked, listing, listAccounts, tried, stopped, lease, leaseToTheEnd, marked };
}

const RETRIES = '1@0 1@3 1@9 1@21 1@45';

test.each<{
  name: string;
  listed?: number[];
  first?: number;
  pinned?: number;
  script: Record<number, Outcome[]>;
  asked: string;
  ends: number | string;
  tried?: string;
  marked?: string;
}>([
  { name: 'a busy account is waited for', script: { 1: ['busy', 'busy', 'ok'] }, asked: '1@0 1@3 1@9', ends: 1 },
  {
    name: 'but not while one that the user prefers is free',
    listed: [2, 1],
    script: { 1: ['busy'], 2: ['ok'] },
    asked: '1@0 2@3',
    ends: 2,
    tried: '1',
  },
  {
    name: "unless it holds the turn's thread",
    listed: [2, 1],
    pinned: 1,
    script: { 1: ['busy', 'ok'], 2: ['ok'] },
    asked: '1@0 1@3',
    ends: 1,
  },
  {
    name: "the service's own choice is asked for again, and answers the account it served",
    first: 0,
    script: { 0: ['busy', 'ok'] },
    asked: '0@0 0@3',
    ends: 99,
  },
  {
    name: "the others follow in the user's order, and only spent ones are marked",
    listed: [3, 1, 4, 2],
    script: { 3: ['busy'], 2: ['ok'] },
    asked: '1@0 3@0 4@0 2@0',
    ends: 2,
    tried: '1 3 4',
    marked: '1 4',
  },
  {
    name: 'with no account left the service chooses, once',
    listed: [1],
    script: { 0: ['gone'] },
    asked: '1@0 0@0',
    ends: 'gone 0',
    tried: '1',
    marked: '1',
  },
  {
    name: 'an account that was only busy is asked once more when all others failed',
    script: { 1: ['busy', 'busy', 'busy', 'busy', 'busy', 'ok'] },
    asked: `${RETRIES} 2@45 0@45 1@75`,
    ends: 1,
    tried: '1 2',
    marked: '2',
  },
  {
    name: 'and is marked when it then turns out to be spent',
    script: { 1: ['busy', 'busy', 'busy', 'busy', 'busy', 'spent'] },
    asked: `${RETRIES} 2@45 0@45 1@75`,
    ends: 'spent 1',
    tried: '1 2',
    marked: '2 1',
  },
  {
    name: 'one that stopped being merely busy is not',
    script: { 1: ['busy', 'gone'] },
    asked: '1@0 1@3 2@3 0@3',
    ends: 'spent 0',
    tried: '1 2',
    marked: '2',
  },
  {
    name: "nor is the service's own choice, which has just been asked for",
    first: 0,
    script: { 0: ['busy'] },
    asked: '0@0 0@3 0@9 0@21 0@45 1@45 2@45 0@45',
    ends: 'busy 0',
    tried: '1 2',
    marked: '1 2',
  },
  {
    name: 'a busy account is waited for when the listing offers none',
    listed: [],
    script: { 1: ['busy', 'ok'] },
    asked: '1@0 1@3',
    ends: 1,
  },
  { name: 'a refused key starts no walk', script: { 1: ['refused'] }, asked: '1@0', ends: 'refused 1' },
  { name: 'nor does one that was kept from a stranger', script: { 1: ['stranger'] }, asked: '1@0', ends: 'stranger 1' },
  {
    name: 'nor does a service that is not there',
    script: { 1: ['down'] },
    asked: '1@0',
    ends: expect.stringContaining('no está en marcha'),
  },
  {
    name: 'and ends one',
    listed: [1, 2, 3],
    script: { 1: ['gone'], 2: ['refused'] },
    asked: '1@0 2@0',
    ends: 'refused 2',
    tried: '1',
  },
])('$name', async ({ listed = [1, 2], first = 1, pinned, script, name: _name, ...expected }) => {
  const { leaseToTheEnd, asked, tried, marked } = setUp(listed, script);
  const ends = await leaseToTheEnd(first, pinned);
  expect({ ends, asked: asked.join(' '), tried: [...tried].join(' '), marked: marked() }).toEqual({
    tried: '',
    marked: '',
    ...expected,
  });
});

test('the walk skips what this turn tried and what other turns learnt', async () => {
  const { leaseToTheEnd, asked, tried, quota } = setUp([1, 2, 3, 4, 5], { 1: ['busy', 'spent'], 5: ['ok'] });
  tried.add('1').add('2');
  quota.anotaSaturada('claude', 3, MODEL);
  quota.anotaModeloCuenta('claude', MODEL, 4, false);
  expect(await leaseToTheEnd(1)).toBe(5);
  expect(asked).toEqual(['1@0', '1@3', '5@3']);
});

describe('the length of the walk', () => {
  const ids = (count: number) => Array.from({ length: count }, (_, n) => n + 1);

  test('covers every listed account', async () => {
    expect(await setUp(ids(40), { 0: ['gone', 'ok'] }).leaseToTheEnd(0)).toBe(99);
  });

  test('is bounded when the listing never runs out', async () => {
    const { leaseToTheEnd, asked, listing, listAccounts } = setUp([1], {});
    listAccounts.mockImplementation(async () => ({
      accounts: listing.accounts.map((account) => ({ ...account, id: asked.length + 1 })),
    }));
    expect(await leaseToTheEnd(1)).toBe('spent 33');
  });
});

test('without a live listing the saved one leads the walk, and the service is asked for it only twice', async () => {
  const { leaseToTheEnd, quota, listing, listAccounts } = setUp([1, 2, 3, 4, 5], { 5: ['ok'] });
  quota.escribeDisponibilidad(listing);
  listAccounts.mockRejectedValue(UNHEARD);
  expect(await leaseToTheEnd(1)).toBe(5);
  expect(listAccounts).toHaveBeenCalledTimes(2);
});

test('only a live listing draws the turn away from a busy account', async () => {
  const { leaseToTheEnd, quota, listing, listAccounts } = setUp([2, 1], { 1: ['busy', 'ok'], 2: ['ok'] });
  quota.escribeDisponibilidad(listing);
  listAccounts.mockRejectedValue(UNHEARD);
  expect(await leaseToTheEnd(1)).toBe(1);
});

test('listings that fail now and then do not end the asking, and with nothing saved the last one stands in', async () => {
  const { leaseToTheEnd, asked, listing, listAccounts, profile } = setUp([1, 2, 3, 4, 5, 6], { 6: ['ok'] });
  listAccounts.mockImplementation(async () => {
    if (asked.length % 2) return listing;
    rmSync(join(profile, 'disponibilidad.json'));
    throw UNHEARD;
  });
  expect(await leaseToTheEnd(1)).toBe(6);
  expect(asked).toHaveLength(6);
  expect(listAccounts).toHaveBeenCalledTimes(5);
});

test("a lease waits for the provider's lock", async () => {
  const { lease, clock, asked, leases } = setUp([1], { 1: ['ok'] });
  const release = await leases.acquireSubscriptionProviderLock('claude');
  const outcome = lease(1);
  await clock.advance(1_000);
  release();
  expect(await outcome).toBe(1);
  expect(asked).toEqual(['1@1']);
});

test.each([
  { at: 1_000, requests: 1, ends: 'busy 1' },
  { at: 50_000, requests: 7, ends: 'spent 0' },
])('a stop $at ms into the waits ends them, and the lock was free meanwhile', async ({ at, requests, ends }) => {
  const { lease, clock, stopped, asked, leases } = setUp([1, 2], { 1: ['busy'] });
  const outcome = lease(1);
  await clock.advance(at);
  await leases.withProviderLock('claude', () => stopped.mockReturnValue(true));
  await clock.advance(1_000);
  expect(await outcome).toBe(ends);
  expect(asked).toHaveLength(requests);
});

test('a stop while the listing is read leases nothing more', async () => {
  const { leaseToTheEnd, stopped, listing, listAccounts } = setUp([1, 2], { 2: ['ok'] });
  listAccounts.mockImplementation(async () => {
    stopped.mockReturnValue(true);
    return listing;
  });
  expect(await leaseToTheEnd(1)).toBe('spent 1');
});

test('a service that is switched off meanwhile is a failure, not an account without a credential', async () => {
  const { lease, clock, activeKey, tried } = setUp([1, 2], { 1: ['busy'] });
  const outcome = lease(1);
  await clock.advance(1_000);
  activeKey.mockReturnValue('');
  await clock.advance(2_000);
  expect(await outcome).toBe('subscriptions_not_configured');
  expect(tried.size, 'no account is to blame').toBe(0);
});

test('against the service, two turns at once walk to the account that can serve, each with its own credential', async () => {
  const service = await startAccountsService({
    accounts: [
      { id: 1, provider: 'codex' },
      { id: 2, provider: 'codex', exhausted: true },
      { id: 3, provider: 'codex', paused: true },
      { id: 4, provider: 'codex' },
    ],
  });
  const context = testContext({ services: { https: httpsClient, env: { QOR_MODELOS_LOCAL: service.origin } } });
  const { leases, quota, policy } = assemble(context, createServiceClient(context), service.key);
  quota.anotaModeloCuenta('codex', 'gpt', 1, false);
  const isInstalled = () => existsSync(`${subscriptionCodexHome(context.profile)}/config.toml`);

  const turn = (reqId: string) =>
    leases.inTurn('codex', reqId, async () => {
      const failure = await policy.leaseForTurn('gpt', 0).catch((thrown) => thrown);
      expect([failure.cuentaServida, isInstalled()]).toEqual([1, false]);
      expect([await policy.leaseTrasFallo('gpt', 'codex', 0, failure, new Set()), isInstalled()]).toEqual([4, true]);
      return credencialDeProveedor('codex')?.access_token;
    });
  const tokens = await Promise.all([turn('a'), turn('b')]);

  const leased = service.leases.filter(({ accountId }) => accountId === 4).map(({ token }) => token);
  expect(tokens.sort()).toEqual(leased.sort());
  expect(quota.saturadasDe('codex', 'gpt')).toEqual(new Set(['2']));
  expect(quota.ultimaDisponibilidad()?.accounts).toHaveLength(4);
  expect(service.overlapped).toBe(false);
});
