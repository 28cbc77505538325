// The choice of a house and the rules around its driver, with every driver played by the test.
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { held } from '../../../../test/held.ts';
import { historyOf, promptOf, turnOf } from '../../../../test/turns.ts';
import { inTurnScope } from '../../../accounts/main/turn-scope.ts';
import type { ProviderCredential } from '../../../accounts/records.ts';
import { createContinuation } from '../../../agents/main/continuation/index.ts';
import { MARCA_REINICIO } from '../../../agents/main/continuation/notes.ts';
import { killRegisteredRuns, markStopped, procRegistry } from '../../../agents/main/running-turns.ts';
import type { RunResult } from '../../../agents/records.ts';
import { MINUTE } from '../../../base/durations.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import { APP_NAME } from '../../../base/product.ts';
import { waits } from '../../waits.ts';
import { type FailureFlags, type Turn, type TurnPrompt, turnFailure } from '../turn.ts';
import { createHouses, type HousesPorts } from './index.ts';

const GPT = 'gpt-5.5';
/**
 * No actions are reported here, so this result counts as the answer to a question: a mandated
 * review is not asked for after it.
 */
const DONE = { text: 'Done.', tokens: 7 };
/**
 * The one listed action is what makes a turn count as work, so a mandate applies to it and a
 * failure that carries it is no longer safe to replay.
 */
const ACTED = { ...DONE, actions: ['Editing app.ts'] };
const STOPPED = { text: '', tokens: 0, aborted: true };
/**
 * The resume failure that permits another try. It says outright that nothing was done, with
 * `hadAction` false and an empty list of actions.
 */
const GONE = { error: 'ChatGPT error: no rollout found for thread id t1', hadAction: false, actions: [] };
const LOST = { providerStatus: 401, providerDiagnostic: 'session expired' };

/**
 * Builds the real houses and a real continuation on a test context, with only the drivers and a
 * few lookups played. Each call starts from nothing, so no saved thread passes from one test to
 * the next.
 */
function bench() {
  const context = testContext();
  // Succeeds with DONE until a test queues something else. The type parameter is there so that
  // `mock.calls` keeps the type of the call that the driver receives.
  const driver = <Run>() => vi.fn(async (_run: Run): Promise<RunResult> => DONE);
  // Only a model that begins with `kimi:` belongs to a compatible house. Null for the rest lets
  // the ordinary choice by model go on.
  const casaCompat = (model: string) =>
    model.startsWith('kimi:') ? { provider: 'kimi' as const, id: 'k2', name: 'Kimi', maker: '', effort: false } : null;
  const continuation = createContinuation(context, { casaCompat, isDead: () => false });
  // `cruceClaude` is wrapped but still runs the real method, whereas `latestCodexMtime` is
  // replaced by a constant 1, so that by default no Codex log ever looks newer than the one before
  // it.
  const ports = {
    claudePrompt: driver<Parameters<HousesPorts['claudePrompt']>[0]>(),
    codexExec: driver<Parameters<HousesPorts['codexExec']>[0]>(),
    grok: { grokRun: driver<{ rules: string }>(), grokSinSesion: (error: string) => error.includes('401') },
    muse: { metaRun: driver<{ prompt: string }>() },
    setting: {
      systemText: (mode = 'agent') => `<${mode}>`,
      // The mode shows up in the text, so a test can read from a call which one was asked for.
      // With no language the string begins with a space: manager mode gives ` <manager>` and then
      // the instructions.
      systemString: (mode = 'agent', lang = '', instructions = '') => `${lang} <${mode}>${instructions}`,
    },
    texts: () => ({ ZUV_TCC: '<tcc>', ZUV_PRINCIPLES: '<ZUV principles>', ZUV_IDENTITY: '<ZUV identity>' }),
    continuation: {
      ...continuation,
      cruceClaude: vi.fn(continuation.cruceClaude) as typeof continuation.cruceClaude,
      latestCodexMtime: vi.fn(async () => 1),
    },
    signIn: { codexAuthGen: () => 0 },
    models: { codexConfigModelId: () => GPT },
    compat: { casaCompat },
  } satisfies HousesPorts;
  const houses = createHouses(context, ports);

  // Returns at once, with the outcome still pending, so that a test can stop the turn or move the
  // clock while it runs. `stop` marks the turn on the same test clock that the houses use.
  function start(fields: Partial<Turn> = {}, pieces: Partial<TurnPrompt> = {}) {
    const turn = turnOf(fields);
    const outcome = houses.run(turn, promptOf(pieces));
    return { outcome, reqId: turn.reqId, stop: () => markStopped(context.clock, turn.reqId ?? '') };
  }
  const run = (...given: Parameters<typeof start>) => start(...given).outcome;
  return {
    ...ports,
    context,
    clock: context.clock,
    start,
    run,
    // Spreading an error copies its own enumerable fields only, which leaves out the message and
    // the stack. What remains are the flags, so `toEqual` can also prove that a flag is absent. A
    // turn that succeeds gives its outcome unchanged.
    flagsOf: (...given: Parameters<typeof start>) => run(...given).catch((failure) => ({ ...failure })),
  };
}

// Each row holds the model asked for, the house expected and the model its driver must be given.
// `chatgpt` names no particular model, hence the null, for which the Codex turn falls back on the
// configured id when it computes its fingerprint.
test.each([
  [undefined, 'claude', ''],
  ['claude-opus-5', 'claude', 'claude-opus-5'],
  ['kimi:k2', 'claude', 'kimi:k2'],
  [GPT, 'codex', GPT],
  ['chatgpt', 'codex', null],
  ['grok:grok-5', 'grok', 'grok:grok-5'],
  ['meta:muse', 'muse', 'meta:muse'],
])('the model %s runs on %s, read-only also for a soft pass', async (model, house, passedOn) => {
  const { run, claudePrompt, codexExec, grok, muse } = bench();
  expect(await run({ model, readOnly: 'soft' })).toMatchObject({ ...DONE, gptRan: house === 'codex' });
  const calls = Object.entries({ claude: claudePrompt, codex: codexExec, grok: grok.grokRun, muse: muse.metaRun });
  // The calls of all four drivers are put in one list and compared with a list of one. A second
  // call, or a call to another house, therefore fails the test as well.
  expect(calls.flatMap(([name, driver]) => driver.mock.calls.map(([call]) => [name, call]))).toMatchObject([
    [
      house,
      {
        model: passedOn,
        prompt: expect.stringMatching(/<convo><directive>$/),
        [house === 'codex' ? 'dir' : 'cwd']: '/project',
        ...(house === 'claude' ? { noTools: 'read' } : { readOnly: true }),
      },
    ],
  ]);
});

describe('Grok and Muse', () => {
  test('get their rules, each in its own channel, and no review is enforced', async () => {
    const { run, grok, muse, context } = bench();
    grok.grokRun.mockResolvedValue({ ...ACTED, hadAction: true });
    muse.metaRun.mockResolvedValue({ ...ACTED, hadAction: true, model: 'meta:muse-2' });
    // The driver listed an action, but the outcome comes back with an empty list and keeps only
    // `hadAction`. With the mandate set, the unchanged text also shows that no pass was ordered.
    const outcome = { ...DONE, actions: [], hadAction: true, gptRan: false };
    expect(await run({ model: 'grok:g', mode: 'manager' }, { mandatesCross: true })).toEqual(outcome);
    expect(await run({ model: 'meta:m' }, { mandatesCross: true })).toEqual({ ...outcome, model: 'meta:muse-2' });

    const [{ rules } = { rules: '' }] = grok.grokRun.mock.lastCall ?? [];
    // Cuts the known beginning off Grok's rules and keeps the rest for the Muse check below. If
    // that beginning were different, nothing would be cut and the exact comparison of Muse's
    // prompt would fail.
    const home = rules.replace('<manager> <tcc> ', '');
    expect(home).toContain(`The user's real home folder is ${context.world.home}:`);
    expect(grok.grokRun.mock.lastCall?.[0]).toMatchObject({ prompt: '<instructions>\n\n<convo><directive>' });
    // Muse gets its rules at the head of the prompt itself, while Grok has a separate field for
    // them. The application's name replaces the placeholder in the principles but not in the
    // identity.
    expect(muse.metaRun.mock.lastCall?.[0].prompt).toBe(
      `<agent><instructions> <tcc> <${APP_NAME} principles> <ZUV identity> ${home}\n\n<convo><directive>`,
    );
  });

  const actions = ['Editing app.ts'];
  // A replay is safe only if the driver says `hadAction: false` and neither an outside kill nor
  // its own `safeToReplay: false` speaks against it. Silence is not enough: a bare 'Broke' gives
  // false. A 401 that comes with an outside kill is not taken for a lost session, so its row lacks
  // those two fields.
  test.each<[string, RunResult, object]>([
    ['grok:g', { aborted: true, safeToReplay: true }, { ...STOPPED, safeToReplay: false }],
    ['grok:g', { error: 'Broke', hadAction: true, actions }, { safeToReplay: false }],
    ['grok:g', { error: '401', actions: [] }, { ...LOST, safeToReplay: true, hadAction: false, actions: [] }],
    ['grok:g', { error: '401', externalKill: true, actions }, { externalKill: true, safeToReplay: false, actions }],
    ['meta:m', { aborted: true }, { ...STOPPED, safeToReplay: false }],
    ['meta:m', { error: 'Broke' }, { safeToReplay: false }],
    ['meta:m', { error: 'Broke', hadAction: false, safeToReplay: false }, { hadAction: false, safeToReplay: false }],
    ['meta:m', { error: 'Out', hadAction: false, sinSesion: true }, { ...LOST, hadAction: false, safeToReplay: true }],
    [
      'meta:m',
      { error: 'Cut', hadAction: false, externalKill: true },
      { hadAction: false, externalKill: true, safeToReplay: false },
    ],
  ])('%s ends in %j', async (model, result, expected) => {
    const { flagsOf, grok, muse } = bench();
    // Both drivers get the same result, and the model of the row decides which one runs.
    for (const driver of [grok.grokRun, muse.metaRun]) driver.mockResolvedValue(result);
    expect(await flagsOf({ model })).toEqual(expected);
  });

  test("a refused sign-in of the user's own tells where to renew it", async () => {
    const { run, grok } = bench();
    grok.grokRun.mockResolvedValue({ error: 'Grok: 401', hadAction: false });
    const turn = () => run({ model: 'grok:g' });
    await expect(turn()).rejects.toThrow(/menú Cuentas\. Detalle: Grok: 401$/);
    // Within the scope of a leased account the sign-in is not the user's own to renew, so the
    // error must come through without the hint about the menu.
    const leased = { provider: 'grok' as const, dir: '', cred: {} as ProviderCredential };
    await expect(inTurnScope(leased, turn)).rejects.toThrow(/^Grok: 401$/);
  });
});

describe('Claude', () => {
  // Offers every Claude turn a saved session to go on in, with 'More' as the only unseen message,
  // so the first call of the driver is a continuation and a whole prompt would be the second.
  function continuing() {
    const world = bench();
    vi.mocked(world.continuation.cruceClaude).mockResolvedValue({
      sid: 's',
      cuenta: 0,
      at: 0,
      delta: historyOf('More'),
    });
    return world;
  }

  // The whole prompt may follow only if nothing hints at work done. Any action bars it, even next
  // to `safeToReplay: true`, and so does an explicit false. An outside kill needs an explicit
  // true, while a failure with no flags at all is let through.
  test.each<[FailureFlags, boolean]>([
    [{}, true],
    [{ cruceAnulado: true, hadAction: false, actions: [], safeToReplay: true }, true],
    [{ externalKill: true, safeToReplay: true }, true],
    [{ externalKill: true }, false],
    [{ hadAction: false, actions: [], safeToReplay: false }, false],
    [{ hadAction: true }, false],
    [{ actions: ['Reading notes.md'], safeToReplay: true }, false],
  ])('after a continuation that failed with %j the whole prompt goes: %s', async (flags, goes) => {
    const { flagsOf, claudePrompt } = continuing();
    // Only the first call fails. A second one falls back to DONE, which is why the outcome is DONE
    // when the whole prompt goes and the thrown flags when it does not.
    claudePrompt.mockRejectedValueOnce(turnFailure('Broke', flags));
    expect(await flagsOf()).toMatchObject(goes ? DONE : flags);
    expect(claudePrompt.mock.calls.slice(1).map(([{ prompt, cruce }]) => [prompt, cruce])).toEqual(
      goes ? [['<convo><directive>', undefined]] : [],
    );
  });

  test('a stopped turn does not send the whole prompt after its continuation failed', async () => {
    const { start, claudePrompt } = continuing();
    const { outcome, stop } = start();
    // The stop arrives while the continuation runs, just before it fails. The turn must then end
    // as stopped instead of throwing or launching again.
    claudePrompt.mockImplementationOnce(async () => {
      stop();
      throw new Error('Broke');
    });
    expect(await outcome).toMatchObject(STOPPED);
    expect(claudePrompt).toHaveBeenCalledTimes(1);
  });

  test.each<Partial<Turn>>([{ readOnly: 'soft' }, { model: 'kimi:k2' }])(
    '%j neither takes nor saves a session',
    async (fields) => {
      // A session is on offer here, so the test proves that these turns never ask for it, not
      // merely that there was none.
      const { run, continuation } = continuing();
      const saved = vi.spyOn(continuation, 'apuntaCruce');
      await run({ convId: 'chat', ...fields });
      expect(continuation.cruceClaude).not.toHaveBeenCalled();
      expect(saved).not.toHaveBeenCalled();
    },
  );

  // The three times answer the look at the start, the one at the poll and the one at the end. In
  // 5, 6, 5 only the poll sees a newer log, so what it saw has to be remembered; in 5, 5, 6 only
  // the last look does.
  test.each([
    ['no newer log', [5, 5, 5], false],
    ['a log that was gone again at the end', [5, 6, 5], true],
    ['a log after the last poll', [5, 5, 6], true],
  ])('whether Codex ran: %s', async (_name, times, gptRan) => {
    const { run, claudePrompt, continuation, clock } = bench();
    for (const time of times) continuation.latestCodexMtime.mockResolvedValueOnce(time);
    const running = held<RunResult>();
    claudePrompt.mockReturnValue(running.promise);
    const outcome = run();
    // Lets exactly one poll happen while the driver is still running, which uses up the second of
    // the three times.
    await clock.advance(waits.codexLogPoll);
    running.end(DONE);
    expect(await outcome).toMatchObject({ gptRan });
  });

  test('the launch does not wait for the logs, and their watch ends with a failed run', async () => {
    const { run, claudePrompt, continuation, clock } = bench();
    // The first look at the logs stays open until after the run has failed. The turn could not
    // reject above that point if its launch waited for this look.
    const firstLook = held<number>();
    continuation.latestCodexMtime.mockReturnValueOnce(firstLook.promise);
    claudePrompt.mockRejectedValue(new Error('Broke'));
    await expect(run()).rejects.toThrow('Broke');
    firstLook.end(1);
    // A watch that survived the failed run would poll within this minute, and the count below
    // would exceed one.
    await clock.advance(MINUTE);
    expect(continuation.latestCodexMtime).toHaveBeenCalledTimes(1);
  });
});

describe('Codex', () => {
  const chat = { model: GPT, convId: 'chat' };

  // Without an outside kill the actions decide: 'npm test' makes a replay unsafe although
  // `hadAction` is false. With one, the driver's own `safeToReplay` is taken as it is, and a
  // missing one counts as false. `retryable` stays undefined because these are fresh runs; a
  // failed resume would turn it into false.
  test.each<[RunResult, FailureFlags]>([
    [
      { authError: true, sesionFuerte: true },
      { sesionCaida: true, sesionFuerte: true, safeToReplay: true },
    ],
    [
      { retryable: true, actions: ['npm test'] },
      { retryable: true, hadAction: false, safeToReplay: false },
    ],
    [{ externalKill: true }, { externalKill: true, safeToReplay: false, retryable: undefined }],
    [
      { externalKill: true, hadAction: true, safeToReplay: true },
      { hadAction: true, safeToReplay: true },
    ],
  ])('the failure %j is thrown with its flags', async (result, flags) => {
    const { flagsOf, codexExec } = bench();
    codexExec.mockResolvedValue({ error: 'Broke', ...result });
    expect(await flagsOf(chat)).toMatchObject(flags);
  });

  // The second turn ends while it waits, but its place in the chain lasts until the first has
  // ended too. Otherwise the third would start beside the first on the same thread.
  test("a chat's turns run one after another, past a failed and a stopped one; other chats do not wait", async () => {
    const { start, run, codexExec, clock } = bench();
    const running = held<RunResult>();
    codexExec.mockReturnValueOnce(running.promise);
    const [first, second, third] = [start(chat), start(chat), start(chat)];
    second.stop();
    expect(await second.outcome).toEqual({ ...STOPPED, safeToReplay: true });
    const fourth = start(chat);
    await run({ ...chat, convId: 'other', reqId: 'other' });
    // The mark of the stop is long gone when the first turn ends.
    await clock.advance(30 * MINUTE);
    // The two calls are the first turn and the one of the other chat. The third and fourth still
    // wait, however much time has passed.
    expect(codexExec).toHaveBeenCalledTimes(2);

    running.end({ error: 'Broke' });
    await expect(first.outcome).rejects.toThrow('Broke');
    await Promise.all([third.outcome, fourth.outcome]);
    expect(codexExec.mock.calls.map(([{ reqId }]) => reqId)).toEqual([first.reqId, 'other', third.reqId, fourth.reqId]);
    // A wait is registered like a run so that a stop can reach it. Each entry must be gone once
    // its turn is over.
    expect(procRegistry.size).toBe(0);
  });

  test('a turn that waits behind another launches nothing at a quit', async () => {
    const { run, codexExec } = bench();
    const running = held<RunResult>();
    codexExec.mockReturnValueOnce(running.promise);
    const outcomes = Promise.all([run(chat), run(chat)]);
    // The quit comes while the second turn is still queued. When the first ends, the second must
    // come out as stopped instead of taking its place.
    killRegisteredRuns();
    running.end(STOPPED);
    expect(await outcomes).toMatchObject([STOPPED, STOPPED]);
    expect(codexExec).toHaveBeenCalledTimes(1);
  });

  describe('after a restart', () => {
    // What every outcome after a restart must carry, whatever the resumed run reports about
    // itself.
    const CUT = { hadAction: true, safeToReplay: false };

    // Starts a turn whose thread a restart cut, with the driver's answers queued in the order of
    // its calls. An Error in the list makes the driver itself reject, unlike a result that has an
    // `error`.
    function restarted(...results: (RunResult | Error)[]) {
      const world = bench();
      // The continuation object is shared with the houses, and the turn looks the method up when
      // it runs, so replacing it here, before the start, takes effect.
      world.continuation.hiloTrasReinicioCodex = async () => ({ threadId: 't1' });
      for (const result of results) {
        world.codexExec.mockImplementationOnce(async () => (result instanceof Error ? Promise.reject(result) : result));
      }
      const turn = world.start({ ...chat, ctxTail: MARCA_REINICIO });
      const threads = () => world.codexExec.mock.calls.map(([{ resumeThread }]) => resumeThread ?? 'fresh');
      // The failure is caught right away, since it may come while the test still moves the clock
      // and would then be an unhandled rejection.
      return { ...world, stop: turn.stop, threads, ending: turn.outcome.catch((failure) => ({ ...failure })) };
    }

    // With GONE twice and then DONE the turn resumes `t1`, pauses, resumes `t1` again and only
    // then runs afresh. A lost session or a stop is not such a failure and ends the turn after one
    // call. Even a fresh run that calls itself safe to replay does not count as such, as the cut
    // turn may have acted before it.
    test.each<[string, (RunResult | Error)[], string[], object]>([
      ['a second try that works', [GONE, DONE], ['t1', 't1'], DONE],
      ['a fresh run after two tries', [GONE, GONE, DONE], ['t1', 't1', 'fresh'], DONE],
      ['a fresh run that fails', [GONE, GONE, { error: 'Broke', safeToReplay: true }], ['t1', 't1', 'fresh'], {}],
      ['a lost session', [{ error: 'Out', authError: true }], ['t1'], { sesionCaida: true, retryable: false }],
      ['a stop', [{ ...STOPPED, hadAction: false, safeToReplay: true }], ['t1'], STOPPED],
      ['a driver that throws', [new Error('No credential')], ['t1'], {}],
    ])('%s never counts as having done nothing', async (_name, results, tried, expected) => {
      const { clock, ending, threads } = restarted(...results);
      // Ends the pause between the two resumes. Without this step the rows with a second try would
      // never finish.
      await clock.advance(waits.restartRetry);
      expect(await ending).toMatchObject({ ...expected, ...CUT });
      expect(threads()).toEqual(tried);
    });

    test('a stop ends the wait for the second try', async () => {
      const { clock, ending, threads, stop } = restarted(GONE);
      // One millisecond short of the pause, so only the stop can end the wait. The clock does not
      // move again afterwards.
      await clock.advance(waits.restartRetry - 1);
      stop();
      expect(await ending).toMatchObject({ ...STOPPED, ...CUT, gptRan: true });
      expect(threads()).toEqual(['t1']);
    });
  });
});

describe.each([
  ['claude-opus-5', 'claudePrompt'],
  [GPT, 'codexExec'],
] as const)('a long chat on %s', (model, driverName) => {
  const LENGTH = 401;

  /** Reading a message's text takes a millisecond of the clock. */
  function longChat() {
    const world = bench();
    const sid = crypto.randomUUID();
    put(world.context.world.home, { [`.claude/projects/a/${sid}.jsonl`]: '{}' });
    const driver = world[driverName];
    // Carries what either house needs to save its place: a session for Claude, a clean run with a
    // thread id for Codex, which saves nothing without both.
    const ready = { sesion: sid, ctxFinal: 1, cerrado: Promise.resolve(true), clean: true, threadId: sid };
    driver.mockResolvedValue({ ...DONE, ...ready });
    const reads = { count: 0 };
    // Time advances only by reading, so work that is sliced by elapsed time is measured in
    // messages, the same on a slow machine as on a fast one.
    world.clock.monotonic = () => reads.count;

    function ask(...more: string[]) {
      const texts = [...Array.from({ length: LENGTH }, (_, at) => String(at).padEnd(8000)), ...more];
      // Every turn gets new message objects whose text sits behind a counting getter. A second
      // turn therefore cannot spare itself the reading by recognising the objects of the first.
      const messages = historyOf(...texts).map(({ role, content }) => ({
        role,
        get content() {
          reads.count++;
          return content;
        },
      }));
      return world.run({ model, convId: 'chat', messages });
    }
    return { driver, reads, ask };
  }

  test('is read once for each turn, and never in one go', async () => {
    const { driver, reads, ask } = longChat();
    // The first round saves the thread or session, and the second continues it with one answer and
    // one new message.
    for (const more of [[], ['Done.', 'More']]) {
      reads.count = 0;
      let ended = false;
      const outcome = ask(...more).finally(() => (ended = true));
      // Each pass lets the event loop turn once and counts the reads since the last one. With 401
      // messages, a stretch of 101 reads without a yield already fails.
      for (let before = 0; !ended; before = reads.count) {
        await yieldToLoop();
        expect(reads.count - before).toBeLessThan(LENGTH / 4);
      }
      await outcome;
      // The limit is about 501 reads: one whole reading of the 401 or 403 messages and some spare,
      // but not two.
      expect(reads.count).toBeLessThan(1.25 * LENGTH);
    }
    // The last prompt begins with the new message, which shows that the second turn resumed
    // instead of sending the whole chat.
    expect(driver.mock.lastCall?.[0].prompt).toMatch(/^User: More/);
  });

  test('launches nothing after a quit that comes while it is checked', async () => {
    const { driver, ask } = longChat();
    await ask();
    const outcome = ask('Done.', 'More');
    // One turn of the loop lets the check of the long chat begin but not finish, so the quit falls
    // in the middle of it. The single driver call counted below is the one of the first turn.
    await yieldToLoop();
    killRegisteredRuns();
    expect(await outcome).toMatchObject(STOPPED);
    expect(driver).toHaveBeenCalledTimes(1);
  });
});

describe('a mandated review', () => {
  const mandate = { mandatesCross: true };
  // Built on ACTED, because the finished work and its reply must survive a missing review, with
  // only the banner and the flag added.
  const violation = (skill: string) => ({
    ...ACTED,
    nnViolation: true,
    text: `Done.\n\n---\n\n⚠ **NON-NEGOTIABLE VIOLATION** -- the mandated ${skill} review did not run, even after an enforcement round.`,
  });

  // Each row removes one condition: the mandate, the work done, an unstopped end, or the absence
  // of proof. The driver must then be called just once.
  test.each<[string, RunResult, boolean]>([
    ['no mandate', ACTED, false],
    ['a question', DONE, true],
    ['a stop', { ...ACTED, ...STOPPED }, true],
    ['a review that ran', { ...ACTED, codexRan: true }, true],
  ])('needs no pass after %s', async (_name, result, mandatesCross) => {
    const { run, claudePrompt } = bench();
    claudePrompt.mockResolvedValue(result);
    expect(await run({}, { mandatesCross })).toMatchObject(result);
    expect(claudePrompt).toHaveBeenCalledTimes(1);
  });

  test('a compatible house makes its pass itself, on the whole task and a bounded reply', async () => {
    const { start, claudePrompt } = bench();
    // One character over the limit for the quoted reply. The pass gets 40000 of them, while the
    // user's reply keeps all 40001.
    const text = 'r'.repeat(40_001);
    claudePrompt
      .mockResolvedValueOnce({ ...ACTED, text })
      .mockResolvedValueOnce({ text: ' Fine. ', tokens: 99, codexRan: true });
    const onProgress = vi.fn();
    const { outcome, reqId } = start(
      { model: 'kimi:k2', onProgress },
      { ...mandate, lang: 'ENGLISH', identityNote: '<identity>', openTask: historyOf('t'.repeat(20_001)) },
    );
    // The pass adds its trimmed text but not its 99 tokens: the count stays at the 7 of the main
    // run.
    expect(await outcome).toEqual({
      ...ACTED,
      text: `${text}\n\n---\n\n**codex-review (NN-enforced)**\n\nFine.`,
      gptRan: true,
      vaultInjected: false,
    });
    expect(onProgress).toHaveBeenCalledWith({
      tokens: 0,
      summary: 'NN enforcement: running the mandated codex-review',
    });
    // The pass runs under an id of its own derived from the turn's, and on the same compatible
    // model. The task of 20001 characters arrives uncut, as only the reply is bounded.
    expect(claudePrompt.mock.lastCall?.[0]).toMatchObject({
      reqId: `${reqId}_nnfix`,
      model: 'kimi:k2',
      prompt: expect.stringMatching(
        /^OUTPUT LANGUAGE.*ENGLISH.*<identity>\n\n\[.*codex-review.*\]\n\nTASK:\n"""t{20001}"""\n\nYOUR COMPLETED REPLY:\n"""r{40000}"""$/,
      ),
    });
  });

  // Each row lacks one thing that a valid review needs. In the first, `claudeRan` is the proof for
  // the opposite house and the words count for nothing; in the second, the proof is there but the
  // text is blank.
  test.each<[string, () => Promise<RunResult>]>([
    ['only speaks of it', async () => ({ text: 'I ran codex-review.', claudeRan: true })],
    ['says nothing', async () => ({ text: ' ', codexRan: true })],
    ['is stopped', async () => ({ ...STOPPED, codexRan: true })],
    ['fails', () => Promise.reject(new Error('Broke'))],
  ])('a pass that %s leaves the reply whole, with the banner', async (_name, pass) => {
    const { run, claudePrompt } = bench();
    claudePrompt.mockResolvedValueOnce(ACTED).mockImplementationOnce(pass);
    // The result is built from the main run, so a stop of the pass does not mark the finished turn
    // as aborted.
    expect(await run({}, mandate)).toMatchObject({ ...violation('codex-review'), aborted: undefined });
    expect(claudePrompt).toHaveBeenCalledTimes(2);
  });

  test('a stop that comes with the reply keeps it, and no pass begins', async () => {
    const { start, claudePrompt } = bench();
    const { outcome, stop } = start({}, mandate);
    // The stop is marked before the reply is returned, so the turn is already cancelled when the
    // review is considered. The reply still comes back, with the banner.
    claudePrompt.mockImplementationOnce(async () => {
      stop();
      return ACTED;
    });
    expect(await outcome).toMatchObject(violation('codex-review'));
    expect(claudePrompt).toHaveBeenCalledTimes(1);
  });

  test("Codex's pass is an agent's, holds up no later turn, and ends the saved thread", async () => {
    const { run, codexExec, continuation } = bench();
    const chat = { model: 'chatgpt', convId: 'chat', mode: 'manager' } as const;
    const pass = held<RunResult>();
    const clean = { ...ACTED, clean: true, threadId: 't1' };
    // The first call is the main run, the second the held pass, and later calls fall back to the
    // clean result.
    codexExec.mockResolvedValue(clean).mockResolvedValueOnce(clean).mockReturnValueOnce(pass.promise);
    const outcome = run(chat, mandate);
    await expect.poll(() => codexExec.mock.calls.length).toBe(2);
    // The main run has the manager's system text and the pass an agent's. Neither resumes a
    // thread.
    expect(codexExec.mock.calls.map(([{ sys, model, resumeThread }]) => [sys, model, resumeThread])).toEqual([
      [' <manager><instructions>', null, undefined],
      [' <agent><instructions>', null, undefined],
    ]);
    // This finishes while the pass is still held, which shows that a pass is not part of the
    // chat's chain of turns. It also saves a thread again.
    await run(chat);
    expect(continuation.codexThreads.get('chat')).toBeDefined();

    // An error voids the review even though the proof and some text came with it. The saved thread
    // is dropped only when the pass has ended, as it does not hold the reply with the banner.
    pass.end({ text: 'Half a review', error: 'Broke', claudeRan: true });
    expect(await outcome).toMatchObject(violation('claude-review'));
    expect(continuation.codexThreads.get('chat')).toBeUndefined();
  });
});
