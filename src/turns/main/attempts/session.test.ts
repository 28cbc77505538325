/*
 * Follows turns whose session is lost or whose credential was replaced, and checks whether they
 * are renewed on the same account, relayed to another, resumed in their CLI session or left to the
 * page. As in the tests of quota, a list of steps plays the attempts and the last one repeats.
 * What decides the outcome is whether the failed attempt had done work, which account it ran on
 * and how often that account has failed already. Renewals and set-aside accounts stay in the
 * bench, so some tests run several turns in a row on purpose.
 */
import { describe, expect, it, vi } from 'vitest';
import { ACTED, answers, fails, openAttempts, type Step } from '../../../../test/attempts.ts';
import { turnOf } from '../../../../test/turns.ts';
import { NOTA_REANUDA } from '../../../agents/main/continuation/notes.ts';
import { type FailureFlags, turnFailure } from '../turn.ts';
import { isLostSession } from './loss.ts';
import { recoverSession } from './lost-session.ts';
import { openSeries } from './series.ts';

const SID = '11111111-2222-3333-4444-555555555555';
/**
 * Names a lost session without a status of 401, so it does not count as a refusal of the
 * credential and leads to a renewal, not to the check for a replacement.
 */
const LOST = { providerDiagnostic: 'Not logged in', sesionCaida: true };
/** A failure that says nothing about the credential itself. */
const lost = fails('Lost', LOST);
const lostAtWork = fails('Lost', { ...LOST, ...ACTED });
const revoked = (flags?: FailureFlags) => fails('Revoked', { providerStatus: 401, ...flags });
/**
 * The end of a turn whose work must not be repeated: what it did is kept, and account 1 is named
 * as the one without a session.
 */
const CONTINUES = { ...ACTED, cuentaSaturada: true, cuentaSinSesion: 1 };

// For Codex the flag sesionCaida is enough; Claude needs a diagnostic or a status. The last row
// shows that the message alone, which does speak of a missing session, proves nothing.
it.each([
  ['claude', { providerDiagnostic: 'Not logged in' }, true],
  ['claude', { providerStatus: 401 }, true],
  ['codex', { sesionCaida: true }, true],
  ['claude', { sesionCaida: true }, false],
  ['claude', {}, false],
] as const)('of %s, %j is a lost session: %s', (provider, flags, expected) => {
  const failure = turnFailure('No hay sesión con Claude.', flags);
  expect(isLostSession(provider, { account: 1, credential: null, failure })).toBe(expected);
});

describe('a lost session', () => {
  // Each lease of this account brings the same token, so a renewal gains nothing. After two
  // refusals the third attempt must end before it runs.
  const same = { id: 1, token: 'always-the-same' };
  const done = { text: 'Done.' };
  const needsUser = { authRequired: true };
  const relayed = { ...CONTINUES, sesionOtra: true };
  const spent = (id: number) => ({ id, exhausted: true });

  // In the long Codex row each account runs, is renewed once and fails again, which gives 1, 1, 2,
  // 2. Then 1 gets one more run; when that fails too, no relay goes back to it, and the remaining
  // runs stay on 2.
  it.each([
    ['is renewed on its account', 'claude', [1, 2], [lost, answers], [1, 1], done, undefined],
    ['goes to another account the second time', 'claude', [1, 2], [lost, lost, answers], [1, 1, 2], done, undefined],
    ['passes spent accounts', 'claude', [1, spent(2), 3], [lost, lost, answers], [1, 1, 3], done, undefined],
    ['is renewed three times when alone', 'codex', [1], [lost], [1, 1, 1, 1], needsUser, 'final'],
    ['comes back once to each account', 'codex', [1, 2], [lost], [1, 1, 2, 2, 1, 2, 2, 2], needsUser, 'final'],
    ['is alone beside spent accounts', 'claude', [1, spent(2)], [lost], [1, 1, 1, 1], needsUser, 'final'],
    ['is not run a third time on one credential', 'claude', [same], [revoked()], [1, 1], needsUser, 'repetida'],
    [
      'after work is renewed for the page',
      'codex',
      [1, 2],
      [lostAtWork],
      [1],
      { ...CONTINUES, sesionRenovable: true },
      'renovada',
    ],
    ['after work is relayed by the page', 'claude', [1, 2], [lost, lostAtWork], [1, 1], relayed, 'relevo'],
  ] as const)('%s', async (_name, house, listed, steps, ranOn, expected, sentence) => {
    const t = await openAttempts(house, [...listed]);
    const ended = await t.run([...steps]);
    expect(ended).toMatchObject({ ...expected, ranOn, progress: [] });
    // Codex goes by 'openai' in the wording. A row without a sentence expects no error at all,
    // since the expression is then undefined.
    expect(ended.error).toBe(
      sentence && t.wording.mensajeSesionSuscripcion(house === 'codex' ? 'openai' : house, sentence),
    );
  });

  it('never claims that no other account exists without a live listing', async () => {
    const t = await openAttempts('codex', [1, 2]);
    // Leaves a saved listing that knows both accounts, while each later request is refused. The
    // text may then only say that the data is missing, not that account 1 is the last one.
    await t.quota.currentListing();
    t.service.script('connect', 'refused', 'refused', 'refused');
    const error = t.wording.mensajeSesionSuscripcion('openai', 'sin-datos');
    expect(await t.run([lost])).toMatchObject({ error, authRequired: true, ranOn: [1, 1, 1, 1] });
  });

  it('sets the account aside for that agent alone', async () => {
    const t = await openAttempts('claude', [1, 2]);
    // The first failure uses up the renewal and the second sets account 1 aside. The same agent
    // therefore starts on 2 next time, while another conversation still starts on 1.
    await t.run([lost, lostAtWork]);
    expect((await t.run([answers])).ranOn).toEqual([2]);
    expect((await t.run([answers], { convId: 'another' })).ranOn).toEqual([1]);
  });

  it('lets the page go on when the service hands back the account that was set aside', async () => {
    const t = await openAttempts('claude', [1, 2]);
    await t.run([lost, lostAtWork]);
    // Now both accounts are set aside for this agent, so the turn gets 1 again. The first loss
    // there may still be renewed by the page; after the next one that offer is gone.
    t.policy.apartaPorSesion('claude', 2, 'chat#1');
    expect(await t.run([lostAtWork])).toMatchObject({ ...relayed, sesionRenovable: true, ranOn: [1] });
    expect((await t.run([lostAtWork])).sesionRenovable).toBeUndefined();
  });

  // The life is given to the service before the turn, since the lease made inside the run takes it
  // over. A credential close to its end explains its own death; one with an hour left points at
  // the credential itself.
  it.each([
    [60, true],
    [3600, 'cred'],
  ])('tells the budget why a credential with %i s to live died: %s', async (life, reason) => {
    const t = await openAttempts('codex', [1]);
    t.service.life = life;
    const budget = vi.spyOn(t.policy, 'renuevaSesion');
    await t.run([fails('Revoked', { ...LOST, sesionFuerte: true }), answers]);
    // The reason travels as the last argument of the call that books a renewal.
    expect(budget.mock.lastCall?.at(-1)).toBe(reason);
  });

  it('spends none of the attempts on a renewal, but gives back no more than as many again', async () => {
    const t = await openAttempts('codex', [1]);
    // With renewals granted without end, only the cap can stop the turn. The 64 runs are 32 that
    // count and 32 that were given back.
    t.policy.renuevaSesion = () => true;
    expect((await t.run([lost])).ranOn).toHaveLength(64);
  });

  it('probes three accounts and takes the fourth on trust', async () => {
    const t = await openAttempts('claude', [1, 2, 3, 4, 5]);
    // Each probe reports 100 percent used, so 2, 3 and 4 are marked and passed over. The probes
    // are then used up, and 5 is taken without asking, although it would have given the same
    // reading.
    vi.spyOn(t.quota, 'sondaCuenta').mockResolvedValue(100);
    expect((await t.run([lost, lost, answers])).ranOn).toEqual([1, 1, 5]);
    expect(t.marked()).toEqual([2, 3, 4]);
  });

  it.each([
    ['Failed to authenticate: OAuth token revoked. Log in again.', true],
    ['Invalid API key', true],
    ['Failed to authenticate: invalid bearer token', true],
    ['{"type":"authentication_error"}', true],
    ['Please run /login', false],
  ])('counts "%s" against the credential: %s', async (said, counted) => {
    const t = await openAttempts('claude', [same]);
    // The message is the same in each row; only the diagnostic differs, so that alone decides
    // whether the credential is blamed.
    await t.run([fails(t.wording.AUTH_MSG('claude'), { providerDiagnostic: said }), answers]);
    expect(t.log()).toContain(`"credNueva":${counted}`);
    // The log may tell what happened to the credential, but must not hold its token.
    expect(t.log()).not.toContain(same.token);
  });

  it.each([
    ['one account', [1], 'usual', { cuentaSinSesion: 1, sesionRenovable: true }, 'renovada'],
    ['two accounts', [1, 2], 'usual', { cuentaSinSesion: '?', sesionOtra: true }, 'relevo'],
    ['a saved listing', [1, 2], { drop: true }, needsUser, 'sin-id'],
  ] as const)('of an unknown account, with %s', async (_name, listed, reply, flags, sentence) => {
    const t = await openAttempts('claude', [...listed]);
    await t.quota.currentListing();
    t.service.script('connect', reply);
    // Books one renewal for the unknown account beforehand. With a second account at hand the next
    // loss then leads to a relay; with a single one there is only another renewal.
    t.policy.renuevaSesion('claude', 0, 'sin-conv#1', false);
    // Calls the recovery directly, because a turn through the bench would learn its account from
    // the lease. Nothing is run here, so runTurn is a bare mock.
    const series = openSeries(t.context, { ...t, runTurn: vi.fn() }, turnOf(), 'claude');
    const decision = await recoverSession(series, {
      account: 0,
      credential: null,
      failure: turnFailure('Lost', ACTED),
    });
    expect(decision).toMatchObject({
      fail: { ...flags, message: t.wording.mensajeSesionSuscripcion('claude', sentence) },
    });
  });
});

describe('a credential that was replaced on schedule', () => {
  // Refused with 401 after doing work in a known session, which is what makes resuming possible at
  // all.
  const cutAtWork = revoked({ ...ACTED, claudeSesion: SID });

  it('is followed without spending the budget of renewals', async () => {
    const t = await openAttempts('claude', [1, 2]);
    // The two refusals are followed as replacements and book no renewal, so the lost session after
    // them is the first to need one and stays on account 1. Had they counted, the turn would have
    // moved to 2.
    expect(await t.run([revoked(), revoked(), lost, answers])).toMatchObject({ text: 'Done.', ranOn: [1, 1, 1, 1] });
  });

  it('resumes the session of the real driver with the short note', async () => {
    const t = await openAttempts('claude', [1, 2]);
    const refusal = { type: 'result', is_error: true, api_error_status: 401, result: 'OAuth token has been revoked' };
    // The first run does some work and is then refused; the second list is what the resumed run
    // plays.
    t.world.claude.script(
      [
        { do: 'run', command: 'npm test' },
        { do: 'event', event: refusal },
        { do: 'exit', code: 1 },
      ],
      [{ do: 'say', text: 'Resumed.' }],
    );
    // Goes through the real driver instead of a canned result, so that the session, the arguments
    // and the note on stdin are the ones it produces itself.
    const claude: Step = ({ reqId = '' }) =>
      t.claudePrompt({ reqId, model: t.model, prompt: 'Hola', cwd: t.world.root });
    expect(await t.run([claude])).toMatchObject({
      text: 'Resumed.',
      ranOn: [1, 1],
      actions: [expect.stringContaining('npm test')],
    });
    const [cut, resumed] = t.world.claude.runs('turn');
    expect(resumed?.args).toContain('--resume');
    expect(resumed?.stdin).toContain(NOTA_REANUDA);
    // The resumed run must carry a newly leased token; with the old one it would be refused again.
    expect(resumed?.env.CLAUDE_CODE_OAUTH_TOKEN).not.toBe(cut?.env.CLAUDE_CODE_OAUTH_TOKEN);
  });

  it.each([
    ['without a transcript', '', {}],
    ['without a request id, by which the driver would find the session', SID, { reqId: undefined }],
  ])('leaves the work to the page %s', async (_name, sid, fields) => {
    const t = await openAttempts('claude', [1, 2]);
    // Each row breaks one condition for resuming: either no session is found, or there is no
    // request id to find it by. The work then stays as it is, with the flags for the page to go
    // on.
    vi.spyOn(t.continuation, 'reanudaT1Posible').mockResolvedValue(sid);
    const error = t.wording.mensajeSesionSuscripcion('claude', 'rotada');
    expect(await t.run([cutAtWork], fields)).toMatchObject({
      ...CONTINUES,
      error,
      rotada: true,
      sesionRenovable: true,
      ranOn: [1],
    });
  });

  it.each([
    ['the check', 0],
    ['the lease that follows it', 1],
  ])('is not started over when the service is switched off during %s', async (_name, earlier) => {
    const t = await openAttempts('claude', [1]);
    vi.spyOn(t.continuation, 'reanudaT1Posible').mockResolvedValue(SID);
    // Infinity keeps the poll below from passing before the cut has set the real number.
    let heldAt = Number.POSITIVE_INFINITY;
    const cut: Step = (turn) => {
      // Suppose one credential was asked for before the cut. With earlier 0 the second request is
      // held, which is the check; with earlier 1 the second is answered as usual and the third is
      // held. The poll passes once the held request has arrived.
      heldAt = t.asked('credential').length + earlier;
      t.service.script('credential', ...Array(earlier).fill('usual'), { gate: 'held' });
      return cutAtWork(turn);
    };
    const { ended, ranOn } = t.start([cut, answers]);
    await expect.poll(() => t.asked('credential').length > heldAt).toBe(true);
    t.settings.setEnabled(false);
    t.service.open('held');
    expect(await ended).toMatchObject({ ...ACTED, error: 'subscriptions_not_configured' });
    expect(ranOn).toEqual([1]);
  });

  it('says so when the service could not confirm it', async () => {
    const t = await openAttempts('claude', [1]);
    const goesDown: Step = (turn) => {
      // Scripted inside the step, so that the lease for the first run still succeeds. There are
      // enough useless replies to outlast the repeated tries of the check.
      t.service.script('credential', ...Array(15).fill('html'));
      return cutAtWork(turn);
    };
    const ended = await t.run([goesDown]);
    expect(ended).toMatchObject({
      error: t.wording.mensajeSesionSuscripcion('claude', 'rotada-sin-prueba'),
      rotada: true,
    });
  });

  it.each([
    ['a limit', fails("You've hit your usage limit"), { cuentaSaturada: true }],
    ['a stop', () => ({ aborted: true, actions: [], safeToReplay: true }), { aborted: true }],
  ])('keeps the work before the cut through %s of the resumed run', async (_name, second, expected) => {
    const t = await openAttempts('claude', [1, 2]);
    vi.spyOn(t.continuation, 'reanudaT1Posible').mockResolvedValue(SID);
    // The second step reports no actions of its own, yet the result must hold those from before
    // the cut. Otherwise the turn would look safe to repeat and its work would be done twice.
    expect(await t.run([cutAtWork, second])).toMatchObject({ ...ACTED, ...expected, ranOn: [1, 1] });
  });
});
