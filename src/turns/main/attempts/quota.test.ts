import { describe, expect, it, vi } from 'vitest';
import { ACTED, type AttemptsBench, answers, fails, openAttempts, setWaits } from '../../../../test/attempts.ts';
import { waits as accountWaits } from '../../../accounts/waits.ts';
import { waits } from '../../waits.ts';

const LIMIT = "You've hit your usage limit";
const NOT_SERVED = "The 'gpt-5.5' model is not supported when using Codex with a ChatGPT account.";
/**
 * Carries no time of return, because LIMIT names none; a limit that says when it lifts is tested
 * further down.
 */
const ALL_SPENT = 'Todas tus cuentas de ChatGPT han agotado su límite (token limit).';
const spent = fails(LIMIT);
const throttled = fails('rate limit reached');

describe('without the accounts service', () => {
  it('runs once, asks nothing, and passes a failure on as it is', async () => {
    const t = await openAttempts('claude', [1, 2]);
    t.settings.setEnabled(false);
    expect(await t.run([answers], { reqId: 'off' })).toMatchObject({ text: 'Done.', ranOn: [0] });
    expect(await t.run([spent])).toMatchObject({ error: LIMIT, ranOn: [0] });
    expect(t.service.requests).toEqual([]);
    expect(t.latency.entre('off', 'T3_ctx_fin', 'T3_ctx_fin')).toBe(0);
  });

  it('does not rotate when it was switched off during the run', async () => {
    const t = await openAttempts('codex', [1, 2]);
    const switchOff = () => t.settings.setEnabled(false);
    // The switch is thrown inside the step, so account 1 has already been leased when the failure
    // arrives. With the service still on, the same failure would lead to account 2.
    const ended = await t.run([(turn) => Promise.resolve(switchOff()).then(() => spent(turn))]);
    expect(ended).toMatchObject({ error: LIMIT, ranOn: [1] });
  });

  it('goes on without any lease when it was switched off during a rotation', async () => {
    const t = await openAttempts('codex', [1, 2]);
    // The gate holds back the reply to the listing request, which freezes the rotation between
    // leaving account 1 and choosing the next.
    t.service.script('connect', { gate: 'held' });
    const { ended, ranOn } = t.start([spent, answers]);
    // Switching off must wait until the listing has been asked for. Any earlier and the turn would
    // not rotate at all, as in the test before.
    await expect.poll(() => t.asked('connect')).toHaveLength(1);
    t.settings.setEnabled(false);
    t.service.open('held');
    expect(await ended).toMatchObject({ text: 'Done.' });
    expect(ranOn).toEqual([1, 0]);
  });
});

describe('the first account', () => {
  // The next listing request gets no reply, so the code has to do with a saved listing or with
  // none.
  const unheard = (t: AttemptsBench) => t.service.script('connect', { drop: true });
  // Fetches a listing while the service still answers, so that there is a saved one to fall back
  // on. It therefore has to stand before unheard in a row.
  const saved = (t: AttemptsBench) => t.quota.currentListing();
  const mark = (t: AttemptsBench) => t.quota.anotaSaturada('codex', 1, t.model);
  const lacks = (t: AttemptsBench) => t.quota.anotaModeloCuenta('codex', t.model, 1, false);
  const setAside = (t: AttemptsBench) => t.policy.apartaPorSesion('codex', 1, 'chat#1');
  // Returns an arrangement for the given account. The spy answers in place of the continuation,
  // which saves cutting a real thread with a restart.
  const pinned = (id: number) => (t: AttemptsBench) =>
    vi.spyOn(t.continuation, 'cuentaTrasReinicioCodex').mockReturnValue(id);
  const probedSpent = (t: AttemptsBench) => t.service.script('credential', 'exhausted');

  // The last column is the account named in the request for a credential; 0 leaves the choice to
  // the service.
  it.each([
    ['Codex leaves it to the service', 'codex', [], 0],
    ['Claude takes the top one', 'claude', [], 1],
    ['Claude skips one that a probe finds spent', 'claude', [probedSpent], 2],
    ['Claude leaves it to the service without a live listing', 'claude', [saved, unheard], 0],
    ['a marked one is skipped', 'codex', [mark], 2],
    ['also by the saved listing', 'codex', [mark, saved, unheard], 2],
    ['so is one that lacks the model', 'codex', [lacks], 2],
    ['and one that this agent set aside', 'codex', [setAside], 2],
    ['a thread that a restart cut keeps its account', 'codex', [pinned(3)], 3],
    ['unless that is spent', 'codex', [pinned(1), mark], 2],
  ] as const)('%s', async (_name, house, before, named) => {
    const t = await openAttempts(house, [1, 2, 3]);
    // One after the other and awaited: saved has to finish before unheard takes the next listing
    // away.
    for (const arrange of before) await arrange(t);
    expect(await t.run([answers])).toMatchObject({ text: 'Done.' });
    // The last request counts, since a request for an account that turns out to be spent can come
    // before the one that is finally leased.
    expect(t.asked('credential').at(-1)).toBe(named);
  });

  it('gives way to the next one when its lease is refused', async () => {
    // Account 1 is passed over because of its mark, and the service refuses 2 as exhausted, so the
    // first run happens on 3. Account 2 ends up marked without ever having run, and the success on
    // 3 records that it serves the model.
    const t = await openAttempts('codex', [1, { id: 2, exhausted: true }, 3]);
    mark(t);
    expect(await t.run([answers])).toMatchObject({ ranOn: [3] });
    expect(t.marked()).toEqual([1, 2]);
    expect(t.quota.modeloEnCuenta('codex', t.model, 3)).toBe(true);
  });

  it('is waited for while busy when it holds a thread that a restart cut', async () => {
    const t = await openAttempts('codex', [1, 2]);
    pinned(2)(t);
    // Three replies that hold no credential come first. Account 1 is free, yet the turn keeps
    // asking for 2, because the thread lives there.
    t.service.script('credential', 'html', 'html', 'html');
    expect(await t.run([answers])).toMatchObject({ ranOn: [2] });
  });

  it('is not waited for when nobody is there to lease it', async () => {
    const t = await openAttempts('claude', [1, 2]);
    setWaits(accountWaits, { engineRestart: 1 });
    // Closed before the run, so no request can reach it. The wait for its restart was cut short
    // above; otherwise the test would sit through the usual one.
    await t.service.close();
    expect(await t.run([answers])).toMatchObject({
      error: expect.stringMatching(/^No se pudo hablar con la API de suscripciones: .* su servicio no está en marcha/),
      safeToReplay: true,
      needsUser: true,
      ranOn: [],
    });
  });

  it('is waited for with a word to the user', async () => {
    const t = await openAttempts('codex', [1]);
    // A tiny limit makes the notice appear almost at once, while the gate keeps the credential
    // back for as long as the test needs.
    setWaits(waits, { slowService: 1 });
    t.service.script('credential', { gate: 'restart' });
    const { ended, progress } = t.start([answers]);
    await expect.poll(() => progress).toEqual([{ summary: 'Redezod tarda en contestar. Sigo esperando…', tokens: 0 }]);
    t.service.open('restart');
    expect(await ended).toMatchObject({ text: 'Done.' });
    expect(progress.at(-1)?.summary).toBe('Redezod ya contesta.');
  });

  it('is not looked for when the service refuses the key', async () => {
    const t = await openAttempts('codex', [1, 2]);
    t.service.key = 'another';
    expect(await t.run([answers])).toMatchObject({ code: 'zuv_s4_api_auth', safeToReplay: true, ranOn: [] });
    // Just one request: a refused key would be refused for each account, so the turn ends without
    // asking further.
    expect(t.service.requests).toHaveLength(1);
  });
});

describe('a failure of quota', () => {
  // Each row gives the first failure, what the turn must end with and which accounts are marked
  // afterwards. Work counts as done unless safeToReplay is true and no action is listed; such a
  // turn is not run again and gets cuentaSaturada if its account was spent.
  it.each([
    ['a spent account is marked and left', spent, { text: 'Done.', ranOn: [1, 3] }, [1]],
    ['a throttled one is only left', throttled, { text: 'Done.', ranOn: [1, 3] }, []],
    ['work is not repeated', fails(LIMIT, ACTED), { ...ACTED, error: LIMIT, cuentaSaturada: true, ranOn: [1] }, [1]],
    ['nor is what may be work', fails(LIMIT, { safeToReplay: undefined }), { cuentaSaturada: true, ranOn: [1] }, [1]],
    ['listed actions outweigh the flags', fails(LIMIT, { actions: ['rm'] }), { cuentaSaturada: true, ranOn: [1] }, [1]],
    ['throttled work just fails', fails('rate limit', ACTED), { error: 'rate limit', ranOn: [1] }, []],
    [
      'a limit is no lost session',
      fails('Lost', { providerStatus: 401, providerDiagnostic: LIMIT }),
      { text: 'Done.', ranOn: [1, 3] },
      [1],
    ],
    ['any other failure ends the turn', fails('Broken'), { error: 'Broken', ranOn: [1] }, []],
  ])('%s', async (_name, first, expected, marked) => {
    // Account 2 is paused and must never be chosen, so moving on from 1 leads to 3.
    const t = await openAttempts('claude', [1, { id: 2, paused: true }, 3]);
    const ended = await t.run([first, answers]);
    expect(ended).toMatchObject(expected);
    // Checked apart from toMatchObject, which would let an unexpected flag pass. The right side is
    // true when the row names the flag and undefined otherwise.
    expect(ended.cuentaSaturada).toBe('cuentaSaturada' in expected || undefined);
    expect(ended.progress).toEqual(ended.text ? [{ summary: 'Trying another subscription account…', tokens: 0 }] : []);
    expect(t.marked()).toEqual(marked);
  });

  it.each([
    ['there is none', [1], 'usual', undefined],
    ['only the saved listing has one', [1, 2], { drop: true }, true],
    ['the service refuses to list', [1, 2], 'refused', undefined],
  ] as const)('after work, promises another account or not when %s', async (_name, listed, reply, promised) => {
    const t = await openAttempts('codex', [...listed]);
    // Saves a listing before the replies are scripted. When the next request is dropped, account 2
    // is promised from that saved listing; when it is refused, the same listing must not be used
    // for a promise.
    await t.quota.currentListing();
    t.service.script('connect', reply);
    expect((await t.run([fails(LIMIT, ACTED)])).cuentaSaturada).toBe(promised);
  });

  // The number is how many listing requests the turn makes. A lost reply is worth a second try, so
  // it is 2 even when that one is useless too; a refusal is an answer, so it stays at 1.
  it.each([
    ['asks again for a listing that was lost', [{ drop: true }], 2, { text: 'Done.' }],
    ['ends as it is without any listing', [{ drop: true }, 'html'], 2, { error: LIMIT }],
    ['does not ask again after a refusal', ['refused'], 1, { error: LIMIT }],
  ] as const)('%s', async (_name, replies, asked, expected) => {
    const t = await openAttempts('codex', [1, 2]);
    t.service.script('connect', ...replies);
    expect(await t.run([spent, answers])).toMatchObject(expected);
    expect(t.asked('connect')).toHaveLength(asked);
  });

  it('tries the set-aside accounts, then the marked ones, and at last forgets the marks', async () => {
    const t = await openAttempts('codex', [1, 2, 3, 4]);
    t.quota.anotaSaturada('codex', 1, t.model);
    t.policy.apartaPorSesion('codex', 2, 'chat#1');
    const ended = await t.run([spent]);
    // Accounts 3 and 4 are neither marked nor set aside, so they run first; then comes 2, which
    // was set aside, and last 1, which was marked. Once all four have failed the marks are
    // cleared, or the next turn would find no account to start on.
    expect(ended).toMatchObject({ ranOn: [3, 4, 2, 1], error: ALL_SPENT, safeToReplay: true });
    expect(t.marked()).toEqual([]);
  });

  // The three runs build on each other. The first learns that 1 lacks the model and 2 serves it,
  // so the second tries 2 alone and names it in the error. In the third, 2 refuses the model as
  // well, which leaves no account that has it.
  it('says which accounts serve the model', async () => {
    const t = await openAttempts('codex', [1, 2]);
    expect(await t.run([fails(NOT_SERVED), answers])).toMatchObject({ ranOn: [1, 2] });
    expect(await t.run([spent])).toMatchObject({
      ranOn: [2],
      error: `gpt-5.5 sólo lo sirve la cuenta 2, que ahora no se pudo usar: ${ALL_SPENT}`,
    });
    expect(await t.run([fails(NOT_SERVED)])).toMatchObject({
      error: `Ninguna de tus cuentas conectadas tiene gpt-5.5 (${NOT_SERVED})`,
    });
  });

  it.each([
    [
      'the first limit to lift',
      // With a date: between two times of day, the later one would be the next.
      ['11:30', '', '11:10'].map((time) => `${LIMIT}.${time && ` Try again at Jan 5th, 2099 ${time} AM`}`),
      /\(11.10/,
    ],
    ['an account that is only busy', [LIMIT, 'at capacity', LIMIT], /^at capacity$/],
  ])('tells the user of %s when no account is left', async (_name, said, error) => {
    const t = await openAttempts('codex', [1, 2, 3]);
    expect((await t.run(said.map((message) => fails(message)))).error).toMatch(error);
  });

  it('reaches the last of more accounts than the usual cap', async () => {
    // The cap has to grow with the listing, or the turn would give up before reaching account 40.
    const ids = Array.from({ length: 40 }, (_, at) => at + 1);
    const t = await openAttempts('codex', ids);
    expect((await t.run([spent])).ranOn).toEqual(ids);
  });

  it('moves two turns on at once, each with its own credential', async () => {
    const t = await openAttempts('codex', [1, 2]);
    // Both turns start on 1 and move to 2 at the same time. If one ran on a credential that the
    // other had leased, its own ranOn would no longer read 1, 2.
    const both = await Promise.all([t.run([spent, answers]), t.run([spent, answers])]);
    expect(both.map(({ ranOn }) => ranOn.join())).toEqual(['1,2', '1,2']);
    expect(t.service.overlapped).toBe(false);
  });
});
