/*
 * Checks how the end of a turn is turned into the answer for the page, with no turn actually run.
 * Outcomes go through ranAnswer, failures through turnFailure and then failedAnswer, and the
 * tables pin which flags win when several are set.
 */
import { expect, test } from 'vitest';
import type { FailedTurn } from '../../records.ts';
import { type FailureFlags, type TurnOutcome, turnFailure } from '../turn.ts';
import { failedAnswer, ranAnswer } from './answers.ts';

const ran = (fields: Partial<TurnOutcome>) =>
  ranAnswer({ text: '', tokens: 0, ...fields }, { trabajadoMs: 7, folder: null, stopReason: 'lo detuviste tú' });

test('an answer holds the repaired text and nothing of the outcome that the page has no use for', () => {
  // The first order lacks its closing `@@` and gets it, the context line is dropped, and the order
  // that is already closed stays as it is.
  const text = 'Hecho\n@@ZUV:kanban_done:[a]\nI have the context\n@@ZUV:b@@';
  // `toStrictEqual` also rejects keys that hold undefined, so optional fields must be left out
  // altogether.
  expect(ran({ text, tokens: 3, safeToReplay: true, skipped: true, why: 'x', vaultInjected: true })).toStrictEqual({
    ok: true,
    trabajadoMs: 7,
    text: 'Hecho\n@@ZUV:kanban_done:[a]@@\n@@ZUV:b@@',
    tokens: 3,
    aborted: false,
    abortReason: null,
    actions: [],
    skills: [],
    nnViolation: false,
    folder: null,
  });
  expect(ran({ aborted: true, gptRan: false })).toMatchObject({ abortReason: 'lo detuviste tú', gptRan: false });
  expect(ran({ model: 'gpt-5.5' }).model).toBe('gpt-5.5');
});

// A recorded action outweighs the outcome's own claim that it is safe to replay, as the last case
// shows.
test.each<Partial<TurnOutcome>>([{ safeToReplay: false }, { hadAction: true }, { actions: ['a'], safeToReplay: true }])(
  'a turn that ended with %j must not be replayed',
  (effects) => {
    expect(ran(effects).safeToReplay).toBe(false);
  },
);

// A 401 or a sign-in diagnostic counts as signed out even without the flag, but a renewable
// session cancels `authRequired`. Of the two rate limit messages only the passing one is reworded;
// the spent usage limit keeps its words.
test.each<[string, FailureFlags, Partial<FailedTurn>]>([
  ['x', {}, { authRequired: false, cuentaSinSesion: '', sesionSuscripcion: false, externalKill: false }],
  ['x', { needsUser: true }, { needsUser: true, authRequired: false }],
  ['x', { authRequired: true }, { authRequired: true }],
  ['x', { providerStatus: 401 }, { authRequired: true }],
  ['x', { providerDiagnostic: 'Not logged in' }, { authRequired: true }],
  ['x', { sesionSuscripcion: true }, { authRequired: true, sesionSuscripcion: true }],
  ['x', { sesionRenovable: true, authRequired: true }, { authRequired: false, sesionRenovable: true }],
  ['x', { cuentaSinSesion: 12, cuentaSaturada: true }, { cuentaSinSesion: '12', cuentaSaturada: true }],
  ['x', { rotada: true, sesionOtra: true, retryable: true }, { rotada: true, sesionOtra: true, retryable: true }],
  ['Rate limit reached. Try again in 11s.', {}, { error: expect.stringContaining('busy right now') }],
  ['Rate limit: your usage limit is reached', {}, { error: 'Rate limit: your usage limit is reached' }],
  ['no:\n Bearer abc', {}, { error: 'no: Bearer [redacted]' }],
])('the failure %j with %j is classified', (message, flags, expected) => {
  expect(failedAnswer(turnFailure(message, flags))).toMatchObject({ ok: false, ...expected });
});

// Undefined means that nothing is known, and the field is then omitted. Actions turn a true
// verdict into false, except after an external kill that was itself marked safe to replay.
test.each<[FailureFlags, boolean | undefined]>([
  [{}, undefined],
  [{ safeToReplay: true, actions: [] }, true],
  [{ safeToReplay: true, hadAction: true }, false],
  [{ safeToReplay: true, actions: ['a'] }, false],
  [{ externalKill: true, actions: ['a'] }, false],
  [{ externalKill: true, safeToReplay: true, actions: ['a'] }, true],
])('a failure with %j has the replay verdict %s', (flags, verdict) => {
  expect(failedAnswer(turnFailure('x', flags)).safeToReplay).toBe(verdict);
});
