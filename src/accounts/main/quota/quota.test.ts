import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import type { Fields } from '../../../base/json.ts';
import type { HttpsClient } from '../../../base/main/https.ts';
import { quotaRotationAllowed } from '../../failures/quota.ts';
import type { AccountListing, ProviderCredential, SubscriptionAccount } from '../../records.ts';
import type { ServiceClient } from '../service/index.ts';
import { createTurnScope, inTurnScope } from '../turn-scope.ts';
import { createQuota, cuantasDe } from './index.ts';

const account = (id: number, provider: string, changes: Partial<SubscriptionAccount> = {}) => ({
  id,
  provider,
  status: 'conectada',
  paused: false,
  ...changes,
});

const LISTING: AccountListing = {
  accounts: [
    account(9, 'claude', { paused: true }),
    account(3, 'Claude', { status: 'CONECTADA' }),
    account(1, 'claude'),
    account(2, 'claude'),
    account(4, 'codex'),
    account(5, 'codex'),
    account(6, 'codex', { status: 'caducada' }),
    account(7, 'grok', { status: 'caducada' }),
  ],
};

const failure = (fields: Fields) => Object.assign(new Error('failed'), fields);
const used = (utilization: number) => ({ five_hour: { utilization } });

/** An account's token is its id, and `usage` holds Anthropic's answer for each token. */
function setUp(usage: Record<string, unknown> = {}) {
  const https = vi.fn<HttpsClient>(async ({ headers }) => {
    const answer = await usage[headers?.Authorization?.replace('Bearer ', '') ?? ''];
    return { status: answer ? 200 : 500, headers: {}, body: Buffer.from(JSON.stringify(answer ?? {})) };
  });
  const context = testContext({ services: { https } });
  const client = {
    listAccounts: vi.fn<ServiceClient['listAccounts']>(async () => LISTING),
    requestCredential: vi.fn<ServiceClient['requestCredential']>(async (_provider, _key, _attempts, id) => ({
      access_token: String(id),
    })),
  };
  const settings = { activeKey: vi.fn(() => 'key') };
  const leases = { clearSubscriptionCredentialFiles: vi.fn() };
  const start = () => createQuota(context, { client, settings, leases });
  const snapshot = join(context.profile, 'disponibilidad.json');
  return { ...context, ...client, ...settings, ...leases, https, snapshot, start, quota: start() };
}

describe('memory', () => {
  test('a spent account is skipped for ten minutes, for that provider and model alone', async () => {
    const { quota, clock } = setUp();
    expect([quota.anotaSaturada('claude', 0, 'opus'), quota.anotaSaturada('', 1, 'opus')]).toEqual([false, false]);
    expect(quota.anotaSaturada('claude', '1', ' Opus ')).toBe(true);
    quota.anotaSaturada('claude', 2, 'opus:1m');
    quota.anotaSaturada('codex', 4, 'opus');
    await clock.advance(9 * MINUTE);
    expect(quota.fueraDelTurno('claude', 'opus', LISTING, [3])).toEqual(new Set(['3', '1']));
    await clock.advance(2 * MINUTE);
    expect(quota.saturadasDe('claude', 'opus').size).toBe(0);
  });

  test("forgetting a model's marks leaves those of other models", () => {
    const { quota } = setUp();
    for (const model of ['opus', 'opus:1m']) for (const id of [1, 2]) quota.anotaSaturada('claude', id, model);
    quota.forgetSaturation('claude', 'OPUS');
    expect([quota.saturadasDe('claude', 'opus').size, quota.saturadasDe('claude', 'opus:1m').size]).toEqual([0, 2]);
  });

  test('that an account lacks a model holds for a day, that it serves it for thirty', async () => {
    const { quota, clock } = setUp();
    const known = () => [4, 5].map((id) => quota.modeloEnCuenta('codex', 'gpt', id));
    quota.anotaModeloCuenta('codex', 'GPT', '4', false);
    quota.anotaModeloCuenta('codex', 'gpt', 5, true);
    quota.anotaModeloCuenta('claude', 'gpt', 1, false);
    await clock.advance(23 * HOUR);
    expect(known()).toEqual([false, true]);
    expect([quota.hayCuentaSinModelo('codex', 'gpt'), quota.hayCuentaSinModelo('claude', 'gpt')]).toEqual([
      true,
      false,
    ]);
    expect(quota.cuentasDeModelo('codex', 'gpt', LISTING, true)).toEqual([5]);
    expect(quota.fueraDelTurno('codex', 'gpt', LISTING, [])).toEqual(new Set(['4']));
    await clock.advance(2 * HOUR);
    expect(quota.hayCuentaSinModelo('codex', 'gpt')).toBe(false);
    await clock.advance(28 * DAY);
    expect(known()).toEqual([null, true]);
    await clock.advance(DAY);
    expect(known()).toEqual([null, null]);
  });

  test('the model is to blame only when there are usable accounts and all of them lack it', () => {
    const { quota } = setUp();
    expect(quota.razonAgotado('grok', 'gpt', LISTING)).toBe('');
    for (const id of [4, 6]) quota.anotaModeloCuenta('codex', 'gpt', id, false);
    expect(quota.razonAgotado('codex', 'gpt', LISTING)).toBe('');
    quota.anotaModeloCuenta('codex', 'gpt', 5, false);
    expect(quota.razonAgotado('codex', 'gpt', LISTING)).toBe('sin-modelo');
  });

  test('a served account that lacks the model is dropped, with a refusal that lets the turn rotate', async () => {
    const { quota, profile, clearSubscriptionCredentialFiles } = setUp();
    const scope = createTurnScope(profile, 'codex');
    const served = async (model: string) => inTurnScope(scope, () => quota.cuentaServidaUtil('codex', model));
    expect(await served('gpt')).toBe(0);
    scope.cred = { account_id: '4' } as ProviderCredential;
    quota.anotaModeloCuenta('codex', 'gpt', 4, false);
    expect(await served('other')).toBe(4);

    const refusal = await served('gpt').catch((thrown) => thrown);
    expect(refusal.cuentaServida).toBe(4);
    expect(quotaRotationAllowed(refusal)).toBe(true);
    expect(scope.cred).toBeNull();
    expect(clearSubscriptionCredentialFiles).toHaveBeenCalledExactlyOnceWith('codex');
  });
});

describe('probe', () => {
  test.each<[unknown, number | null]>([
    [{ ...used(12), seven_day: { utilization: 61.5 }, limits: [{ percent: 99 }, {}, null] }, 62],
    [{ session: { utilization: 0 } }, 0],
    [{ weekly: { utilization: 140 } }, 100],
    [{ ...used(5), limits: [{ percent: 100 }] }, 100],
    [{ ...used(5), limits: { opus: { utilization: 99.6 } } }, 100],
    [{ five_hour: { utilization: '50' } }, null],
    [undefined, null],
  ])('the usage %j reads %s', async (answer, reading) => {
    expect(await setUp({ token: answer }).quota.usoDeToken('token')).toBe(reading);
  });

  test('turns share one probe, and its reading holds for three minutes', async () => {
    const { quota, clock, requestCredential } = setUp({ 1: used(0) });
    expect(await Promise.all([quota.sondaCuenta('claude', 1), quota.sondaCuenta('claude', '1')])).toEqual([0, 0]);
    await clock.advance(2 * MINUTE);
    expect(await quota.sondaCuenta('claude', 1)).toBe(0);
    expect(requestCredential.mock.calls).toEqual([['claude', 'key', 1, 1]]);
    await clock.advance(MINUTE);
    await quota.sondaCuenta('claude', 1);
    expect(requestCredential).toHaveBeenCalledTimes(2);
  });

  test('a failure is no reading and is not remembered, except the verdict that the account is exhausted', async () => {
    const { quota, requestCredential, activeKey } = setUp({ 1: used(40) });
    requestCredential.mockRejectedValueOnce(failure({ code: 'respuesta_invalida', transporte: true }));
    expect(await quota.sondaCuenta('claude', 1)).toBeNull();
    activeKey.mockReturnValueOnce('');
    expect(await quota.sondaCuenta('claude', 1)).toBeNull();
    requestCredential.mockRejectedValueOnce(failure({ code: 'zuv_s4_cupo', status: 429 }));
    expect([await quota.sondaCuenta('claude', 1), await quota.sondaCuenta('claude', 1)]).toEqual([100, 100]);
  });

  test.each<[Record<string, unknown>, string[], number]>([
    [{ 3: used(99) }, [], 3],
    [{ 3: used(100), 1: used(40) }, [], 1],
    [{ 3: used(100) }, [], 1],
    [{ 3: used(100), 2: used(40) }, ['1'], 2],
    [{ 3: used(100), 1: used(100), 2: used(100) }, [], 3],
    [{}, ['1', '2', '3'], 0],
  ])('with the readings %j and %j excluded, the choice is %i', async (usage, excluded, chosen) => {
    expect(await setUp(usage).quota.cuentaConCupo('claude', LISTING, new Set(excluded))).toBe(chosen);
  });

  test('other providers are never probed', async () => {
    const { quota, requestCredential } = setUp();
    expect(await quota.cuentaConCupo('codex', LISTING, [])).toBe(4);
    expect(requestCredential).not.toHaveBeenCalled();
  });

  test.each([
    { firstTakes: 5_800, probes: 1, next: 1 },
    { firstTakes: 4_000, probes: 2, next: 2 },
  ])('all probes share six seconds, when the first takes $firstTakes ms', async ({ firstTakes, probes, next }) => {
    const { quota, clock, requestCredential } = setUp();
    const spentAfter = (ms: number) => () =>
      new Promise<Fields>((_, reject) => clock.after(ms, () => reject(failure({ code: 'zuv_s4_cupo', status: 503 }))));
    for (const ms of [firstTakes, 5_000].slice(0, probes)) requestCredential.mockImplementationOnce(spentAfter(ms));
    const chosen = vi.fn();
    quota.cuentaConCupo('claude', LISTING, []).then(chosen);
    await clock.advance(6_000);
    expect(chosen).toHaveBeenCalledWith(1);
    expect(requestCredential).toHaveBeenCalledTimes(probes);

    await clock.advance(5_000);
    expect(await quota.cuentaConCupo('claude', LISTING, []), 'a late reading serves the next choice').toBe(next);
  });
});

describe('listing', () => {
  test('the live one is saved for its owner alone, without anything personal', async () => {
    const { quota, clock, snapshot, listAccounts } = setUp();
    const live = { accounts: LISTING.accounts.map((row) => ({ ...row, email: 'ana@example.com' })) };
    listAccounts.mockResolvedValue(live);
    expect(await quota.currentListing(6_000)).toEqual({ listing: live, fresh: true, refused: false });
    expect(listAccounts).toHaveBeenCalledWith('key', 6_000);
    expect(JSON.parse(readFileSync(snapshot, 'utf8'))).toEqual({
      at: clock.now(),
      proveedores: {
        claude: { conectadas: 3, pausadas: 1 },
        codex: { conectadas: 2, pausadas: 0 },
        grok: { conectadas: 0, pausadas: 0 },
      },
      accounts: LISTING.accounts.map((row) => ({ ...row, provider: row.provider.toLowerCase() })),
    });
    expect(statSync(snapshot).mode & 0o777).toBe(0o600);
  });

  test('the saved one stands in for a day, also after a restart, and using it does not make it younger', async () => {
    const { quota, start, clock, listAccounts, activeKey } = setUp();
    await quota.currentListing();
    await clock.advance(23 * HOUR);
    const { currentListing } = start();
    const reading = async () => {
      const { listing, ...flags } = await currentListing();
      return { accounts: cuantasDe(listing, 'claude'), ...flags };
    };
    listAccounts.mockRejectedValueOnce(failure({ code: 'zuv_s4_api_auth' }));
    listAccounts.mockRejectedValue(failure({ transporte: true }));
    expect(await reading()).toEqual({ accounts: 4, fresh: false, refused: true });
    expect(await reading()).toEqual({ accounts: 4, fresh: false, refused: false });
    activeKey.mockReturnValueOnce('');
    expect(await reading()).toEqual({ accounts: 4, fresh: false, refused: true });
    await clock.advance(2 * HOUR);
    expect((await currentListing()).listing).toBeNull();
  });

  test('an empty live one replaces what was saved', async () => {
    const { quota, listAccounts } = setUp();
    await quota.currentListing();
    listAccounts.mockResolvedValue({ accounts: [] });
    expect((await quota.currentListing()).listing).toEqual({ accounts: [] });
    expect(quota.ultimaDisponibilidad()).toBeNull();
  });

  test('a damaged snapshot gives no accounts', () => {
    const { quota, snapshot, clock } = setUp();
    const damaged = [{ at: clock.now(), accounts: [null, { id: 1 }] }, { accounts: LISTING.accounts }, []];
    for (const text of ['{"at":', ...damaged.map((value) => JSON.stringify(value))]) {
      writeFileSync(snapshot, text);
      expect(quota.ultimaDisponibilidad(), text).toBeNull();
    }
  });
});
