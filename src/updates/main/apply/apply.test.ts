/*
 * Runs the parts that install updates against a test installation whose clock, shell, window and
 * ports can be steered, with the swap itself, the update checks and the updater agent replaced by
 * mocks. `run` wires those parts around one shared state. Given an earlier `installed`, it builds
 * them anew over the same profile folder and context, so only what that run left there carries
 * over, as at a next start. A test sets up an update, moves the clock and answers for the page.
 * The outcome is read from the calls to the mocks and from the marker files.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { openInstalled, putBundle } from '../../../../test/bundle.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { waits } from '../../waits.ts';
import { createBundles } from '../check/bundles.ts';
import type { Swap } from '../parts.ts';
import { stagedNote, stageFolder } from '../places.ts';
import { createAutoApply } from './auto-apply.ts';
import { createFailures } from './failures.ts';
import { createLoopGuard } from './loop-guard.ts';
import { createNotice } from './notice.ts';
import { createStaged } from './staged.ts';
import { createStartUp } from './start-up.ts';

/**
 * Newer than 1.2.3 only when the parts are compared as numbers: as text, '1.10.0' would sort
 * before '1.2.3' and no failure of it would count.
 */
const NEXT = '1.10.0';

/** A run of 1.2.3. Given the installation of an earlier one, it is that one's next start. */
function run(installed = openInstalled()) {
  const { base, context, ports, cur } = installed;
  const bundles = createBundles(base);
  const staged = createStaged(base, bundles);
  const notice = createNotice(base);
  const failures = createFailures(base, staged, notice);
  // The real swap would replace the application. This one proves everything, and stages whenever
  // `mayLeave` agrees or none is given, so the last checks of the automatic install still run and
  // decide.
  const swap = {
    proveUpdate: vi.fn<Swap['proveUpdate']>(async () => true),
    stageUpdateSwap: vi.fn<Swap['stageUpdateSwap']>(async (_, mayLeave) => (await mayLeave?.()) ?? true),
  };
  const guard = createLoopGuard(base, failures, swap);
  const autoApply = createAutoApply(base, swap, guard);
  const check = { checkVpsUpdate: vi.fn(async () => {}), checkWhenCalm: vi.fn() };
  const agent = { ensureUpdaterAgent: vi.fn(async () => true) };
  const startUp = createStartUp(base, { bundles, staged, failures, notice, guard, swap, check, agent });
  const { clock, window, shell } = context;
  // The values sent to the page on one channel, oldest first. An event without a value adds an
  // undefined, so the length still counts the sends.
  const told = (channel: string) =>
    window.send.mock.calls.filter(([sent]) => sent === channel).map(([, value]) => value);
  // Leaves on disk what a run that has downloaded this version leaves: the bundle in the stage
  // folder, and the note that names its version and path.
  const stage = (version: string) => {
    const newApp = putBundle(join(stageFolder(context.profile), 'Telvano.app'), version);
    writeFileSync(stagedNote(context.profile), JSON.stringify({ version, newApp }));
    return newApp;
  };
  return {
    ...{ installed, context, ports, clock, window, swap, check, agent, guard, stage, told },
    ...failures,
    ...autoApply,
    ...startUp,
    state: base.state,
    // Makes an update pending within this run and starts the timer. Nothing lies at the path,
    // which does no harm as long as `proveUpdate` is a mock.
    pend() {
      base.state._pendingUpdate = { newApp: '/staged/Telvano.app', cur, version: NEXT };
      autoApply.scheduleAutoApply();
    },
    answer: (safe: boolean) => context.send('zuv:restart-ready', { safe }),
    // The mocked exit does not end anything, so its call is the only sign of leaving. Runs that
    // share an installation share this mock as well.
    isGone: () => shell.lifecycle.exit.mock.calls.length > 0,
    notices: () => shell.notifications.show.mock.calls.map(([{ body }]) => body),
  };
}

describe('an update installs itself', () => {
  test('once the page agrees, with everything saved and every run ended', async () => {
    const { pend, clock, answer, isGone, swap, ports, told } = run();
    pend();
    await clock.advance(waits.soon);
    // Both have happened by now, but the order matters in the code: proving may take long, so it
    // comes before the question that makes the page lock its input.
    expect([told('zuv:prepare-restart').length, swap.proveUpdate.mock.calls.length]).toEqual([1, 1]);
    answer(true);
    await expect.poll(isGone).toBe(true);
    expect(swap.stageUpdateSwap).toHaveBeenCalledWith(true, expect.any(Function));
    // Vitest numbers the calls of all mocks in one sequence, which lets two spies be compared.
    // Work must be kept before the runs are killed. If nothing was killed, the 0 makes the
    // comparison fail.
    const [kept, killed] = [ports.keepWork, ports.processes.killAllRuns].map((spy) => spy.mock.invocationCallOrder[0]);
    expect(kept).toBeLessThan(killed ?? 0);
  });

  type Run = ReturnType<typeof run>;
  // Each row holds the case, the page's answer (undefined for silence) and what goes wrong between
  // the question and that answer. By then the first look at running agents has passed, so the
  // later checks have to notice.
  test.each<[string, boolean | undefined, (run: Run) => unknown]>([
    ['the page says no', false, () => {}],
    ['the page is silent', undefined, () => {}],
    ['an agent has begun', true, ({ ports }) => ports.processes.liveProcs.add({} as never)],
    ['the board is not on the disk', true, ({ ports }) => ports._kbDirAlDia.mockResolvedValue(false)],
    ['a chat cannot be saved', true, ({ ports }) => ports.keepWork.mockResolvedValue(false)],
    ['the stores take too long', true, ({ ports }) => ports.keepWork.mockReturnValue(new Promise(() => {}))],
    [
      'the page takes input again before all is saved',
      true,
      ({ ports, clock }) => {
        // The two saves follow each other, so 16 seconds go by after the question. `mayLeave`
        // measures from the question, not from the start of its own save, and so finds that the
        // page's lock no longer holds.
        const slow = () => new Promise<boolean>((resolve) => clock.after(8_000, () => resolve(true)));
        ports._kbDirAlDia.mockImplementation(slow);
        ports.keepWork.mockImplementation(slow);
      },
    ],
    ['the swap cannot be staged', true, ({ swap }) => swap.stageUpdateSwap.mockResolvedValue(false)],
  ])('but not when %s: it is unlocked, and asked again later', async (_, safe, happen) => {
    const opened = run();
    const { pend, clock, isGone, told } = opened;
    pend();
    await clock.advance(waits.soon);
    happen(opened);
    if (safe !== undefined) opened.answer(safe);
    await clock.advance(2 * waits.lastSaves);
    // Nobody waits for it any more.
    opened.answer(true);
    // One cancellation for one question: the page gets its input back once. The late yes changes
    // nothing, because the listener is removed as soon as the wait for an answer ends.
    expect([isGone(), told('zuv:restart-cancelled').length]).toEqual([false, 1]);
    // For the row with an agent: while a process lives, the next attempt is put off before the
    // page is asked, and the count below would stay at 1.
    opened.ports.processes.liveProcs.clear();
    await clock.advance(waits.afterFailure);
    expect(told('zuv:prepare-restart').length).toBeGreaterThan(1);
  });

  test('never while an agent works: the page is not even asked', async () => {
    const { pend, clock, ports, told } = run();
    ports.processes.liveProcs.add({} as never);
    pend();
    await clock.advance(HOUR);
    expect(told('zuv:prepare-restart')).toEqual([]);
  });

  test('past a page that has crashed or never answered, and past one that hangs only after an hour', async () => {
    const crashed = run();
    // A crashed page needs no series of unanswered questions: the first silence is taken for a
    // yes.
    crashed.window.state.crashed = true;
    crashed.pend();
    await crashed.clock.advance(waits.soon + waits.handshake);
    expect(crashed.isGone()).toBe(true);

    const never = run();
    never.pend();
    // The silences are counted when they end. The fifth ends after five handshakes and the four
    // busy waits between them, so with three busy waits the count is still short of 5, and one
    // more completes it.
    await never.clock.advance(waits.soon + 5 * waits.handshake + 3 * waits.busy);
    expect(never.isGone()).toBe(false);
    await never.clock.advance(waits.busy);
    expect(never.isGone()).toBe(true);

    const once = run();
    once.pend();
    await once.clock.advance(waits.soon);
    // Even a no proves that the page can answer. From then on five silences are not enough: it
    // takes 60 of them and `isPageHung` together, which is why three silent hours alone change
    // nothing.
    once.answer(false);
    await once.clock.advance(3 * HOUR);
    expect(once.isGone()).toBe(false);
    once.ports.isPageHung.mockReturnValue(true);
    await once.clock.advance(2 * MINUTE);
    expect(once.isGone()).toBe(true);
  });
});

test('a quit that comes meanwhile installs it, opens nothing again, and waits for no slow disk', async () => {
  const { pend, clock, context, answer, isGone, ports, swap, installAtQuit } = run();
  // The quit begins while the work is being saved, after the page's yes. `mayLeave` then refuses,
  // and the attempts that follow end at once, so the work is kept once and this path does not call
  // exit.
  ports.keepWork.mockImplementation(async () => {
    await context.shell.emit('before-quit');
    return true;
  });
  pend();
  await clock.advance(waits.soon);
  answer(true);
  await clock.advance(HOUR);
  expect([ports.keepWork.mock.calls.length, isGone()]).toEqual([1, false]);

  // Staging that never ends: the quit has to go on after `waits.stagingAtQuit` all the same. It
  // passes false where the automatic install passes true, and hands over no `mayLeave`.
  swap.stageUpdateSwap.mockReturnValue(new Promise(() => {}));
  const installing = installAtQuit();
  await clock.advance(waits.stagingAtQuit);
  await installing;
  expect(swap.stageUpdateSwap.mock.lastCall).toEqual([false]);
});

test('a version that cannot be proved is looked at less and less often', async () => {
  const { pend, clock, swap, noteApplyFailure } = run();
  // A refused proof does not count itself as a failure in the automatic install, so the mock notes
  // it.
  swap.proveUpdate.mockImplementation(async () => {
    noteApplyFailure(NEXT);
    return false;
  });
  pend();
  await clock.advance(waits.soon + 2 * waits.afterFailure);
  // The first two failures release the version, so it is tried after each `waits.afterFailure`.
  // The third raises the guard instead, and from there the pauses of `waits.refused` apply.
  expect(swap.proveUpdate).toHaveBeenCalledTimes(3);
  await clock.advance(2 * DAY);
  expect(swap.proveUpdate.mock.calls.length).toBeLessThan(8);
});

test('a version that does not land closes the application less and less often', async () => {
  const first = run();
  const gaps: number[] = [];
  for (let start = 0, last = first.clock.now(); start < 7; start++) {
    const { pend, clock, context, isGone, noteApplyFailure } = run({ ...first.installed });
    // The passes share one state, and a swap marked as staged would keep the next pass from
    // scheduling anything. The exit mock is cleared for the same reason: `isGone` would be true
    // from the start.
    first.state._swapStaged = false;
    context.shell.lifecycle.exit.mockClear();
    context.mainWin = () => undefined as never;
    pend();
    while (!isGone()) await clock.advance(MINUTE);
    gaps.push(Math.round((clock.now() - last) / HOUR));
    last = clock.now();
    noteApplyFailure(NEXT);
  }
  // In hours, rounded. Before the fourth start three failures are noted, so `told` is 0 and the
  // first refused pause applies, 1 hour. Four failures give 6 and five give 24. The sixth stays at
  // the last entry, 24.
  expect(gaps).toEqual([0, 0, 0, 1, 6, 24, 24]);
});

describe('a start', () => {
  test('installs what an earlier run has staged, before anything else', async () => {
    const { stage, setupAutoUpdate, isGone, state, swap, check } = run();
    const newApp = stage(NEXT);
    expect([await setupAutoUpdate(), isGone()]).toEqual([true, true]);
    expect([state._pendingUpdate?.newApp, swap.stageUpdateSwap.mock.calls]).toEqual([
      newApp,
      [[true, expect.any(Function)]],
    ]);
    expect(check.checkWhenCalm).not.toHaveBeenCalled();
  });

  test('clears what has landed, and arranges the checks', async () => {
    const { stage, setupAutoUpdate, context, clock, check, noteApplyFailure, noteApplyAttempt } = run();
    // The staged version is the one that runs, so it has landed: its failure record and attempt
    // marker must go without being counted.
    stage('1.2.3');
    noteApplyFailure('1.2.3');
    noteApplyAttempt('1.2.3');
    expect(await setupAutoUpdate()).toBe(false);
    await clock.advance(waits.firstCheck);
    expect(check.checkWhenCalm).toHaveBeenCalledOnce();
    const left = () => readdirSync(context.profile).filter((name) => name.includes('update'));
    await expect.poll(left).toEqual([]);
  });

  test('counts what did not land, tells it at the third, and then leaves the application alone', async () => {
    const { installed, stage, context, notices } = run();
    stage(NEXT);
    // Each start judges the attempt of the one before. The second notes failure 1, the third
    // failure 2, and the fourth failure 3, which is told and ends the attempts.
    for (const isLeaving of [true, true, true, false]) {
      const start = run(installed);
      start.swap.stageUpdateSwap.mockImplementation(async () => start.noteApplyAttempt(NEXT));
      expect(await start.setupAutoUpdate()).toBe(isLeaving);
      await start.clock.advance(waits.autoApply);
    }
    expect(notices()).toEqual([
      `La versión ${NEXT} está descargada pero esta copia no puede instalarla sola. Descárgala una vez desde telvano.invalid/ y quedará resuelto.`,
    ]);
    expect(JSON.parse(readFileSync(join(context.profile, '.update-apply-fails'), 'utf8'))).toMatchObject({ n: 3 });
  });

  test('tells of a staged update that has waited for a day without a try', async () => {
    const { installed, stage, context, clock, notices } = run();
    stage(NEXT);
    // Without the note the bundle still lies there, but no start takes it for a pending update.
    rmSync(stagedNote(context.profile));
    await run(installed).setupAutoUpdate();
    await clock.advance(waits.stale);
    expect(notices()).toEqual([]);
    // The age must exceed `waits.stale`, so exactly that long is not yet stale. The time of first
    // sight lies in the profile, where the second run finds it.
    await clock.advance(1);
    await run(installed).setupAutoUpdate();
    await expect.poll(notices).toHaveLength(1);
  });

  test('goes on whatever its marker files hold', async () => {
    const { stage, context, setupAutoUpdate } = run();
    stage(NEXT);
    for (const name of ['.update-apply-fails', '.update-apply-attempt', '.update-autoapply', '.update-stage-seen']) {
      // By the length of the name, three files get JSON with wrong types. `.update-stage-seen`,
      // with 18 characters, gets 70,000 bytes, more than the 64 KiB that are read of a marker.
      writeFileSync(join(context.profile, name), name.length % 2 ? '{"version":7,"n":"x"}' : 'x'.repeat(70_000));
    }
    rmSync(stagedNote(context.profile));
    // A folder in place of the note makes reading it as a file fail, which is another case than a
    // note that is absent.
    mkdirSync(stagedNote(context.profile));
    expect(await setupAutoUpdate()).toBe(false);
  });
});

test('a notice is repeated until the page shows it, and shown once by the system', async () => {
  const { noteApplyFailure, clock, context, told, notices } = run();
  // The system refuses the first notice, so the first repeat shows it again. The second repeat
  // reaches only the page: three sends, two notices.
  context.shell.notifications.show.mockResolvedValueOnce(false);
  for (let count = 0; count < 3; count++) noteApplyFailure(NEXT, { lacksRoom: true });
  await clock.advance(2 * waits.noticeRepeat);
  expect([told('zuv:update-stuck').length, notices().length]).toEqual([3, 2]);
  expect(notices()[0]).toBe(`La versión ${NEXT} no cabe en el disco. Libera espacio y se instalará sola.`);
  context.send('zuv:update-stuck-shown', { version: NEXT });
  await clock.advance(HOUR);
  expect([told('zuv:update-stuck').length, notices().length]).toEqual([3, 2]);
});

test('a disk that takes no writes does not silence the first failure', async () => {
  const { noteApplyFailure, context, applyFailRecord, told } = run();
  // A folder that is not empty, where the file should be, makes the write fail. The count then
  // lives in memory only, and the warning comes at the first failure instead of the third.
  mkdirSync(join(context.profile, '.update-apply-fails/x'), { recursive: true });
  noteApplyFailure(NEXT);
  expect([applyFailRecord()?.n, told('zuv:update-stuck').length]).toEqual([1, 1]);
});
