import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import { type CredentialCopy, fotoCredTurno } from './credential-views.ts';
import { createRotationCheck, type RotationRequest } from './rotation.ts';

const START = Date.UTC(2026, 0, 1);

/** `minutes` from the start to its expiry; null when that is unknown. */
const credential = (access_token: string, minutes: number | null, account_id = '1'): CredentialCopy => ({
  access_token,
  account_id,
  _zuvCaducaLocal: minutes === null ? undefined : START + minutes * MINUTE,
});
const failure = (flags: object) => Object.assign(new Error('failed'), flags);

function setUp(old = credential('old', 2)) {
  const clock = manualClock(START);
  const { reconoceRotacion } = createRotationCheck(clock);
  const request = vi.fn<RotationRequest>(async () => credential('new', 480));
  const stopped = vi.fn(() => false);
  const check = (chat = 'c') => reconoceRotacion('claude', fotoCredTurno(old), chat, request, stopped);
  return { clock, request, stopped, check, reconoceRotacion };
}

test.each<[number | null, CredentialCopy | null, string, number | null]>([
  [2, credential('new', 480), 'refresco', 478],
  [60, credential('new', 61), 'refresco', 1],
  [null, credential('new', 30), 'refresco', 30],
  [null, credential('new', 29), 'vida-corta', 29],
  [2, credential('new', 4), 'vida-corta', 2],
  [60, credential('new', 60), 'vida-corta', 0],
  [2, credential('new', null), 'vida-corta', null],
  [2, credential('old', 480), 'igual', 478],
  [2, credential('', 480), 'igual', 478],
  [2, credential('new', 480, '2'), 'otra-cuenta', null],
  [2, null, 'otra-cuenta', null],
])('a token with %s minutes left, replaced by %j: %s', async (left, fresh, motivo, extra) => {
  const { request, check } = setUp(credential('old', left));
  request.mockResolvedValue(fresh);
  expect(await check()).toEqual({ rotada: motivo === 'refresco', motivo, nuevaVida: extra && extra * MINUTE });
});

test('nothing is asked without a Claude credential of a known account', async () => {
  const { reconoceRotacion, request, stopped } = setUp();
  const verdicts = await Promise.all([
    reconoceRotacion('codex', fotoCredTurno(credential('old', 2)), 'c', request, stopped),
    ...[null, credential('', 2), credential('old', 2, '')].map((old) =>
      reconoceRotacion('claude', fotoCredTurno(old), 'c', request, stopped),
    ),
  ]);
  expect(verdicts.map(({ motivo }) => motivo)).toEqual(Array(4).fill('sin-datos'));
  expect(request).not.toHaveBeenCalled();
});

test('three rotations in ten minutes are a loop, for that conversation and account', async () => {
  const { clock, check, request, stopped, reconoceRotacion } = setUp();
  request.mockResolvedValueOnce(credential('old', 2));
  for (const motivo of ['igual', 'refresco', 'refresco', 'refresco', 'freno']) {
    await clock.advance(3 * MINUTE);
    expect((await check()).motivo).toBe(motivo);
  }
  expect((await check('other')).motivo).toBe('refresco');
  request.mockResolvedValueOnce(credential('new', 480, '2'));
  const ofAnotherAccount = fotoCredTurno(credential('old', 2, '2'));
  expect((await reconoceRotacion('claude', ofAnotherAccount, 'c', request, stopped)).motivo).toBe('refresco');
  await clock.advance(MINUTE + 1);
  expect((await check()).motivo).toBe('refresco');
});

test('a service that never answers does not cost the session, but counts towards the loop', async () => {
  const { clock, check, request } = setUp();
  const askedAt: number[] = [];
  request.mockImplementation(async () => {
    askedAt.push(clock.monotonic() / 1000);
    throw failure(askedAt.length % 2 ? { transitorio: true } : { transporte: true });
  });
  for (let round = 0; round < 3; round++) {
    const verdict = check();
    await clock.advance(45_000);
    expect(await verdict).toEqual({ rotada: true, motivo: 'sin-prueba', nuevaVida: null });
  }
  expect(askedAt.slice(0, 6)).toEqual([0, 3, 9, 21, 45, 45]);
  expect((await check()).motivo).toBe('freno');
});

test('one that is not there is asked once', async () => {
  const { check, request } = setUp();
  request.mockRejectedValue(failure({ transitorio: true, transporte: true, code: 'ECONNREFUSED' }));
  expect(await check()).toMatchObject({ rotada: true, motivo: 'sin-prueba' });
  expect(request).toHaveBeenCalledOnce();
});

test('a lasting failure ends the check at once', async () => {
  const { check, request } = setUp();
  request.mockRejectedValue(failure({ code: 'zuv_s4_none' }));
  expect(await check()).toEqual({ rotada: false, motivo: 'lease', nuevaVida: null });
});

test.each(['wait', 'lock', 'failing request', 'answered request'])('a stop during the %s wins', async (moment) => {
  const { clock, check, request, stopped } = setUp();
  request.mockImplementation(async () => {
    if (moment === 'wait') throw failure({ transitorio: true });
    if (moment === 'lock') throw failure({ zuvParado: true });
    stopped.mockReturnValue(true);
    if (moment === 'failing request') throw failure({});
    return credential('new', 480);
  });
  const verdict = check();
  await clock.advance(500);
  stopped.mockReturnValue(true);
  await clock.advance(1_000);
  expect(await verdict).toEqual({ rotada: false, motivo: 'parado', nuevaVida: null, parado: true });
  expect(request).toHaveBeenCalledOnce();
});
