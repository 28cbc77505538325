import { describe, expect, test } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { createAgentMemory } from './agent-memory.ts';
import { agentKeyOf, fotoCredTurno, huellaCred, tokenDeCred } from './index.ts';
import { createRenewals } from './renewals.ts';

test('only a new visible message of the user starts a new task', () => {
  const user = { role: 'user' } as const;
  const continuation = [
    { role: 'assistant', ts: 8 },
    { ...user, _hidden: true, ts: 9 },
    { ...user, _system: true },
  ] as const;
  expect(agentKeyOf('c1', [{ ...user, ts: 7 }, ...continuation])).toBe('c1#7');
  expect(agentKeyOf('c1', [{ ...user, ts: 7 }, user, ...continuation])).toBe('c1#2');
  expect(agentKeyOf(undefined, continuation)).toBe('sin-conv#');
});

test('a snapshot keeps what the attempt ran with, whatever happens to the credential', () => {
  const cli_env = { CLAUDE_CODE_OAUTH_TOKEN: 'cli' };
  const credential = {
    access_token: 'a',
    account_id: '',
    cli_env,
    headers: { h: '1' },
    _zuvExpiresAt: 9,
    _zuvCaducaLocal: 5,
  };
  const huella = huellaCred(credential);
  const snapshot = fotoCredTurno(credential, 3);
  credential.headers.h = '2';
  expect(huellaCred(credential)).not.toBe(huella);
  cli_env.CLAUDE_CODE_OAUTH_TOKEN = 'later';
  expect(snapshot).toMatchObject({ huella, token: 'cli', cuenta: 3, exp: 5 });
  expect(huellaCred(snapshot?.rej)).toBe(huella);
  expect(fotoCredTurno({ access_token: 'a', account_id: '7', _zuvExpiresAt: 9 }, 3)).toMatchObject({
    token: 'a',
    cuenta: 7,
    exp: 9,
  });
  expect(fotoCredTurno(null, 3)).toBeNull();
});

test("the token in a CLI's environment comes before the access token, and tells credentials apart", () => {
  const env = { CLAUDE_CODE_OAUTH_TOKEN: 'env' };
  expect(tokenDeCred({ access_token: 'a', cli_env: {}, env })).toBe('env');
  expect(huellaCred({ access_token: 'a', cli_env: env })).not.toBe(huellaCred({ access_token: 'a' }));
});

describe('per agent', () => {
  test('an account is set aside for ten minutes, for that agent alone', async () => {
    const clock = manualClock();
    const { apartaPorSesion, apartadasPorSesion } = createAgentMemory(clock);
    for (const account of [1, '2', 0, '']) apartaPorSesion('claude', account, 'c#1');
    apartaPorSesion('claude', 3, 'c#1:2');
    apartaPorSesion('codex', 4, 'c#1');
    await clock.advance(9 * MINUTE);
    expect(apartadasPorSesion('claude', 'c#1')).toEqual(new Set(['1', '2']));
    await clock.advance(MINUTE);
    expect(apartadasPorSesion('claude', 'c#1').size).toBe(0);
  });

  test('a credential is refused from its second rejection until two hours after the last, in that conversation', async () => {
    const clock = manualClock();
    const { apuntaCredRechazada, credRechazada } = createAgentMemory(clock);
    const credential = { access_token: 'a' };
    expect(apuntaCredRechazada('claude', null, 'c')).toBeUndefined();
    expect(apuntaCredRechazada('claude', credential, 'c')).toBe(1);
    expect(credRechazada('claude', credential, 'c')).toBe(false);
    await clock.advance(HOUR);
    expect(apuntaCredRechazada('claude', { ...credential }, 'c')).toBe(2);
    await clock.advance(2 * HOUR - 1);
    expect(credRechazada('claude', credential, 'c')).toBe(true);
    expect(credRechazada('claude', credential, 'other')).toBe(false);
    expect(credRechazada('claude', { access_token: 'b' }, 'c')).toBe(false);
    await clock.advance(1);
    expect(credRechazada('claude', credential, 'c')).toBe(false);
    expect(apuntaCredRechazada('claude', credential, 'c')).toBe(1);
  });

  test('a suggested account is taken once, within ten minutes', async () => {
    const clock = manualClock();
    const { sugiereCuenta, tomaCuentaSugerida } = createAgentMemory(clock);
    sugiereCuenta('claude', 'a#1', 4);
    sugiereCuenta('claude', 'b#1', 5);
    expect([tomaCuentaSugerida('claude', 'a#1'), tomaCuentaSugerida('claude', 'a#1')]).toEqual([4, 0]);
    await clock.advance(10 * MINUTE);
    expect(tomaCuentaSugerida('claude', 'b#1')).toBe(0);
  });
});

describe('renewals', () => {
  interface Loss {
    /** Minutes since the loss before. */
    after: number;
    /** "new" is an action never seen before, "same" one that every such loss repeats. */
    work?: 'new' | 'same';
    alone?: boolean;
    expired?: boolean | 'cred';
  }
  const times = (count: number, loss: Loss): Loss[] => Array(count).fill(loss);
  const busy: Loss = { after: 3, work: 'new', alone: true };

  // In each row every loss but the last is renewed.
  test.each<[string, Loss[], boolean]>([
    ['a second loss within ten minutes goes to another account', times(2, { after: 9, work: 'new' }), false],
    ['also at a true expiry', times(2, { after: 9, work: 'new', expired: true }), false],
    ['after ten minutes it is renewed', times(2, { after: 10 }), true],
    ['without another account, three idle losses in half an hour', times(4, { after: 1, alone: true }), false],
    ['repeated actions are idle', times(4, { after: 1, alone: true, work: 'same' }), false],
    ['new work lifts that limit', [...times(3, { after: 1, alone: true }), busy], true],
    ['six idle renewals refuse a seventh', times(7, { after: 11 }), false],
    ['unless it brings new work', [...times(6, { after: 11 }), { after: 11, work: 'new' }], true],
    ['twelve refuse a thirteenth, however new the work', times(13, busy), false],
    ['but not a true expiry', [...times(12, busy), { ...busy, expired: true }], true],
    ['unless it comes within two minutes', [...times(12, busy), { ...busy, after: 1, expired: true }], false],
    ['or brings nothing new', [...times(12, busy), { after: 11, expired: true }], false],
    ['true expiries count against no cap', [...times(20, { ...busy, expired: 'cred' }), busy], true],
    ['renewals older than two hours no longer count', [...times(12, busy), { ...busy, after: 88 }], true],
  ])('%s', async (_name, losses, last) => {
    const clock = manualClock();
    const { renuevaSesion } = createRenewals(clock);
    const answers: boolean[] = [];
    for (const [n, { after, work, alone = false, expired }] of losses.entries()) {
      await clock.advance(after * MINUTE);
      answers.push(renuevaSesion('claude', 1, 'c#1', alone, !!work, [work === 'same' ? 'ls' : `edit ${n}`], expired));
    }
    expect(answers).toEqual([...Array(losses.length - 1).fill(true), last]);
  });

  test('each agent, task and account has its own history, and a refusal adds nothing to it', async () => {
    const clock = manualClock();
    const { renuevaSesion } = createRenewals(clock);
    expect(renuevaSesion('claude', 1, 'c#1', false)).toBe(true);
    await clock.advance(9 * MINUTE);
    expect(renuevaSesion('claude', '1', 'c#1', false)).toBe(false);
    expect(renuevaSesion('claude', 1, 'c#2', false)).toBe(true);
    expect(renuevaSesion('claude', 'devuelta', 'c#1', false)).toBe(true);
    await clock.advance(MINUTE);
    expect(renuevaSesion('claude', 1, 'c#1', false)).toBe(true);
  });
});
