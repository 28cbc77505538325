import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { put } from '../../../../test/files.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { GiB, MiB } from '../../../base/sizes.ts';
import type { ProviderCredential, UsageWindows } from '../../records.ts';
import { codexHome, userCodexHome } from '../cli-homes.ts';
import { createTurnScope, inTurnScope } from '../turn-scope.ts';
import { createCodexUsage } from './index.ts';

/** A local time of January 2026. */
const local = (day: number, hour: number, minute = 0) => new Date(2026, 0, day, hour, minute).getTime();
const NOW = local(20, 14);
const iso = (time: number) => new Date(time).toISOString();
const UNKNOWN: UsageWindows = { session: null, sessionReset: null, weekly: null, weeklyReset: null };

const limit = (used_percent: unknown, window_minutes?: number, resetsIn?: number) => ({
  used_percent,
  window_minutes,
  resets_at: resetsIn === undefined ? undefined : (NOW + resetsIn) / 1000,
});

const event = (rate_limits: object, at = NOW) =>
  `${JSON.stringify({ timestamp: iso(at), payload: { type: 'token_count', rate_limits } })}\n`;

const using = (percent: number, plan_type?: string, at = NOW) => event({ primary: limit(percent), plan_type }, at);

function setUp(see: (operation: FileOperation) => void = () => {}) {
  const context = testContext({ services: { fs: watchedFs(see) } });
  const home = codexHome(context.profile);
  const usage = createCodexUsage(context);
  let count = 0;

  function signIn(id: string, plan?: string, tokens: object = { account_id: id }): void {
    const claims = { email: id, 'https://api.openai.com/auth': { chatgpt_plan_type: plan } };
    const id_token = `a.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.c`;
    put(home, { 'auth.json': JSON.stringify({ tokens: { id_token, ...tokens } }) });
  }

  /** Each is newer than the one before. */
  function log(text: string, started = '20T09-00-00', folder = home): string {
    const name = `sessions/2026/01/rollout-2026-01-${started}-${++count}.jsonl`;
    put(folder, { [name]: text });
    fs.utimesSync(join(folder, name), count, count);
    return join(folder, name);
  }

  context.clock.setNow(NOW);
  signIn('ana', 'Plus');
  const signOut = () => fs.rmSync(join(home, 'auth.json'));
  const session = async () => (await usage.codexUsage())?.session;
  return { ...context, ...usage, context, home, signIn, signOut, log, session };
}

test.each<[string, object, Partial<UsageWindows>]>([
  [
    'both windows',
    { primary: limit(12.5, 300, HOUR), secondary: limit(0.4, 10_080, DAY) },
    { session: 13, sessionReset: iso(NOW + HOUR), weekly: 0, weeklyReset: iso(NOW + DAY) },
  ],
  ['a primary limit of a week', { primary: limit(40, 10_080, DAY) }, { weekly: 40, weeklyReset: iso(NOW + DAY) }],
  ['swapped limits', { primary: limit(1, 1440), secondary: limit(2, 600) }, { session: 2, weekly: 1 }],
  ['lengths that tell nothing', { primary: limit(1, 1439), secondary: limit(2) }, { session: 1, weekly: 2 }],
  ['two sessions', { primary: limit(1, 300), secondary: limit(2, 60) }, { session: 1 }],
  ['a percentage that is no number', { primary: limit('9'), secondary: limit(2) }, { weekly: 2 }],
  ['a session that has started again', { primary: limit(90, 300, -3 * HOUR) }, { sessionReset: iso(NOW + 2 * HOUR) }],
  ['a week that ends this instant', { secondary: limit(90, 0, -7 * DAY) }, { weeklyReset: iso(NOW + 7 * DAY) }],
  ['a session reset too far ahead', { primary: limit(5, 300, 13 * HOUR) }, {}],
  ['a reset beyond the calendar', { secondary: limit(5, 10_080, 1e30) }, { weekly: 5 }],
])('a snapshot with %s', async (_name, limits, windows) => {
  const { log, codexUsage } = setUp();
  log(event(limits));
  expect(await codexUsage()).toEqual({ ...UNKNOWN, ...windows });
});

describe('the logs', () => {
  test('give the last snapshot of the latest event, in either home and in each form', async () => {
    const { log, session, world } = setUp();
    const latest = log(`${using(1)}${using(2)}${event({})}{"rate_limits": torn`, undefined, userCodexHome(world.home));
    log(using(3, undefined, NOW - MINUTE));
    log('{}\n');
    expect(await session()).toBe(2);
    for (const [percent, wrap] of [
      [4, (fields: object) => fields] as const,
      [5, (info: object) => ({ info })] as const,
    ]) {
      const fields = wrap({ rate_limits: { primary: limit(percent) } });
      fs.appendFileSync(latest, `\n${JSON.stringify({ timestamp: iso(NOW), ...fields })}`);
      expect(await session()).toBe(percent);
    }
  });

  test('are read only at their last 4 MiB, and only the newest 60', async () => {
    const { log, session } = setUp();
    log(using(1, 'plus', NOW + HOUR));
    const huge = log('');
    fs.truncateSync(huge, GiB);
    fs.appendFileSync(huge, `\n${using(2, 'plus')}${'x'.repeat(3 * MiB)}`);
    log(`${using(3, 'plus', NOW + HOUR)}${'x'.repeat(4 * MiB)}`);
    for (let n = 0; n < 58; n++) log('{}');
    expect(await session()).toBe(2);
  });

  test('are listed every 5 s and read when they change, and the cache is written when it changes', async () => {
    const operations: string[] = [];
    const { log, session, clock } = setUp(({ name, path }) => {
      if (path.endsWith('.jsonl') ? name === 'open' : name === 'rename' && path.includes('usage'))
        operations.push(name);
    });
    log(using(1));
    expect(await Promise.all([session(), session()])).toEqual([1, 1]);
    log(using(2, undefined, NOW + 1));
    await clock.advance(4999);
    expect([await session(), operations.splice(0)]).toEqual([1, ['open', 'rename']]);
    await clock.advance(1);
    expect([await session(), operations]).toEqual([2, ['open', 'rename']]);
  });

  test('that hold no snapshot are not searched again', async () => {
    let opened = 0;
    const { log, session } = setUp(({ name, path }) => {
      if (name === 'open' && path.endsWith('.jsonl')) opened++;
    });
    log('{}\n');
    expect([await session(), await session(), opened]).toEqual([undefined, undefined, 1]);
  });

  test('are read again after a failure, and a failed write costs nothing', async () => {
    let failing = 'read';
    const { log, session } = setUp(({ name, path }) => {
      if (name === failing && !path.endsWith('auth.json')) throw systemError('EIO');
    });
    log(using(1));
    expect(await session()).toBeUndefined();
    failing = 'writeFile';
    expect(await session()).toBe(1);
  });
});

describe('whose usage it is', () => {
  test.each([
    ['plus', 1],
    ['PRO', 2],
    ['team', 3],
    [undefined, 2],
  ])('the plan %s picks its own snapshot, else one without a plan', async (plan, percent) => {
    const { log, session, signIn } = setUp();
    signIn('ana', plan);
    log(using(1, 'Plus', NOW - 1), '20T09-00-00');
    log(event({ primary: { ...limit(2), plan_type: 'pro' } }, NOW - 2), '20T10-00-00');
    log(using(3), '20T11-00-00');
    expect(await session()).toBe(percent);
  });

  test("after a switch, also through a sign-out, only the new account's sessions count", async () => {
    const { log, session, signIn, signOut, clock, noteCodexLimit } = setUp();
    const old = log(using(80, 'plus'));
    expect(await session()).toBe(80);
    noteCodexLimit('usage limit');
    signOut();
    expect(await session()).toBe(80);
    signIn('bea', 'plus', {});
    fs.appendFileSync(old, using(81, 'plus', NOW + HOUR));
    expect(await session()).toBeUndefined();

    await clock.advance(MINUTE);
    log(using(3, 'plus'), '20T14-00-00');
    expect(await session()).toBe(3);
  });

  test.each([
    ['ana', 80],
    ['bea', undefined],
  ])('a record that names only the last account, %s, tells whether there was a switch', async (lastId, percent) => {
    const { home, log, session } = setUp();
    put(home, { 'zuv-account.json': JSON.stringify({ lastId }) });
    log(using(80, 'plus'));
    expect(await session()).toBe(percent);
  });

  test('an account that signs in while the logs are read is not shown what they held', async () => {
    const { log, session, signIn } = setUp();
    log(using(80, 'plus'));
    const reading = session();
    signIn('bea', 'plus');
    expect(await reading).toBeUndefined();
  });

  test('the last reading outlives its log and a restart, but fills no gap of a newer one', async () => {
    const { log, codexUsage, context } = setUp();
    const first = log(event({ primary: limit(1), secondary: limit(2) }));
    await codexUsage();
    fs.rmSync(first);
    expect(await createCodexUsage(context).codexUsage()).toEqual({ ...UNKNOWN, session: 1, weekly: 2 });
    log(using(3));
    expect(await createCodexUsage(context).codexUsage()).toEqual({ ...UNKNOWN, session: 3 });
  });

  test.each([
    [{ primary: limit(7, 300) }, 0, 7],
    [{ primary: limit(7, 300) }, NOW, undefined],
    [{ session: limit(7), acc: 'ana', plan: null }, NOW, 7],
    [{ session: limit(7), acc: 'bea' }, 0, undefined],
    [{ session: limit(7), acc: 'ana', plan: 'pro' }, 0, undefined],
    [{ session: 'damaged', acc: 'ana' }, 0, undefined],
  ])('the cache %j, with a switch at %i', async (cache, since, percent) => {
    const { home, session } = setUp();
    put(home, { 'zuv-usage.json': JSON.stringify(cache), 'zuv-account.json': JSON.stringify({ id: 'ana', since }) });
    expect(await session()).toBe(percent);
  });
});

describe('a limit error', () => {
  const sessionUntil = (time: number) => ({ session: 100, sessionReset: iso(time) });
  const weekUntil = (time: number) => ({ weekly: 100, weeklyReset: iso(time) });

  test.each<[string, Partial<UsageWindows>]>([
    ['6:15 PM.', sessionUntil(local(20, 18, 15))],
    ['18:15"} at 9:00', sessionUntil(local(20, 18, 15))],
    ['1:30am', sessionUntil(local(21, 1, 30))],
    ['12:05 AM', sessionUntil(local(21, 0, 5))],
    ['12:05 PM', weekUntil(local(21, 12, 5))],
    ['Jan 22nd, 2026 3:15 PM.', weekUntil(local(22, 15, 15))],
    ['Jan 21st, 2026 1:00 AM.', sessionUntil(local(21, 1))],
    ['5', { session: 100 }],
    ['25:70', { session: 100 }],
    ['some time\n6:15 PM', { session: 100 }],
  ])('that says to try again at %j', async (when, windows) => {
    const { noteCodexLimit, codexUsage } = setUp();
    noteCodexLimit(`You've hit your usage limit. Try again at ${when}`);
    expect(await codexUsage()).toEqual({ ...UNKNOWN, ...windows });
  });

  test('lies over its own window until it lifts, for 6 hours without a time, or until a turn completes', async () => {
    const { log, noteCodexLimit, clearCodexLimit, codexUsage, session, clock } = setUp();
    log(event({ primary: limit(1), secondary: limit(2) }));
    noteCodexLimit('try again at 3:00 PM');
    expect(await codexUsage()).toEqual({ ...UNKNOWN, ...sessionUntil(NOW + HOUR), weekly: 2 });
    await clock.advance(HOUR + 1);
    expect(await session()).toBe(1);

    noteCodexLimit(`try again at ${'1'.repeat(MiB)}`);
    await clock.advance(6 * HOUR);
    expect(await session()).toBe(100);
    await clock.advance(1);
    expect(await session()).toBe(1);

    noteCodexLimit('usage limit');
    clearCodexLimit();
    clearCodexLimit();
    expect(await session()).toBe(1);
  });

  test('is not kept without an account', async () => {
    const { noteCodexLimit, codexUsage, signIn, signOut } = setUp();
    signOut();
    noteCodexLimit('usage limit');
    signIn('ana');
    expect(await codexUsage()).toBeNull();
  });

  test("of another, leased account neither sets nor clears the signed-in account's", async () => {
    const { noteCodexLimit, clearCodexLimit, session, profile } = setUp();
    function leasing(account: string, step: () => void) {
      const cred: Partial<ProviderCredential> = { headers: { 'chatgpt-account-id': account } };
      inTurnScope({ ...createTurnScope(profile, 'codex'), cred: cred as ProviderCredential }, step);
      return session();
    }
    expect(await leasing('bea', () => noteCodexLimit('usage limit'))).toBeUndefined();
    expect(await leasing('ana', () => noteCodexLimit('usage limit'))).toBe(100);
    expect(await leasing('bea', clearCodexLimit)).toBe(100);
    expect(await leasing('ana', clearCodexLimit)).toBeUndefined();
  });
});
