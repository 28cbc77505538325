/*
 * Stops a run in each phase where it can wait: for an update, for a slot, for a repair and during
 * the agent's work. In each case the caller must get an aborted result without waiting for the
 * CLI, and what was held must be released afterwards. The last cases need no stop: there the CLI
 * has given its answer or failure but does not exit, and a timer ends the run.
 */
import { describe, expect, it, vi } from 'vitest';
import { setWaits } from '../../../../test/attempts.ts';
import { BROKEN, bench, TESTS, until } from '../../../../test/codex-driver.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { waits } from '../../waits.ts';

/**
 * Compared whole, so a stray error would fail the test. A replay is allowed only because nothing
 * was done yet.
 */
const STOPPED_IDLE = { text: '', tokens: 0, aborted: true, hadAction: false, actions: [], safeToReplay: true };

/**
 * Never settles, so a wait on it can end only through the stop.
 */
const forever = () => new Promise<never>(() => {});

describe('a stop', () => {
  // The gate holds back the edit and the second text until the result is there. They are then
  // really printed, and neither may show in the result or the progress.
  it('answers at once, hears nothing more, and ends a CLI that ignores TERM', async () => {
    const { play, runs, stop, clock, world, progress, expectNothingLeft } = await bench();
    const running = play([
      { do: 'ignoreTerm' },
      { do: 'grandchild', ignoreTerm: true },
      TESTS,
      // Once the driver has heard of this, it knows how the command ended.
      { do: 'think', text: 'All green.' },
      { do: 'gate', name: 'stopped' },
      { do: 'edit', path: 'late.md' },
      { do: 'finish', text: 'Late.' },
      { do: 'hang' },
    ]);
    await until(() => runs()[0]?.waitingAt && progress.includes('Thinking'));
    stop();
    const result = await running;
    world.codex.open('stopped');
    // The clock may move only once the CLI has ignored a TERM; it is the wait after that signal
    // which leads to the kill.
    await until(() => runs()[0]?.waitingAt === 'hang' && runs()[0]?.ignoredTerms);
    await clock.advance(waits.killAfterTerm);
    await expectNothingLeft();
    expect(result).toEqual({ ...STOPPED_IDLE, hadAction: true, actions: ['ran npm test'], safeToReplay: false });
    expect(progress).toEqual(['Running: npm test', 'Thinking']);
  });

  it.each<Step>([{ do: 'hang' }, { do: 'exit', code: 0 }])(
    'removes the answer file though the pipes stay open: %j',
    async (end) => {
      const { play, runs, stop, ports, answerFiles, expectNothingLeft } = await bench();
      const running = play([{ do: 'grandchild', ownGroup: true }, end]);
      // Covers both endings: the CLI stands at its hang, or it has exited and is gone from the
      // live processes while the grandchild still holds the pipes.
      await until(() => runs()[0]?.grandchildren.length && (runs()[0]?.waitingAt || !ports.processes.liveProcs.size));
      stop();
      expect(await running).toEqual(STOPPED_IDLE);
      await until(() => answerFiles().length === 0);
      // A grandchild in a group of its own outlives the stop, so the test ends it itself before it
      // checks for leftovers.
      for (const pid of runs()[0]?.grandchildren ?? []) process.kill(pid, 'SIGKILL');
      await expectNothingLeft();
    },
  );

  it('ends the wait for an update', async () => {
    const { play, runs, stop, ports } = await bench();
    ports.esperaActualizacion.mockImplementation(forever);
    const running = play('reply');
    stop();
    expect([await running, runs()]).toEqual([STOPPED_IDLE, []]);
  });

  it('ends the wait for a slot', async () => {
    const { codexExec, reqId, stop, ports, runs } = await bench();
    // Three requests take all the slots, so the fourth has to wait. Their ids differ from the
    // stopped one, and they must stay live.
    for (let count = 0; count < 3; count++) void codexExec({ prompt: 'standin:hang', reqId: `other${count}` });
    const running = codexExec({ prompt: 'Hello', reqId: `${reqId}_g` });
    await until(() => runs().length === 3 && ports.slots.counts().waiting === 1);
    stop();
    expect(await running).toEqual(STOPPED_IDLE);
    expect(ports.slots.counts()).toEqual({ live: 3, reserved: 0, waiting: 0 });
  });

  // Only one start is expected: a stop during the repair must not lead to the rerun, whether it
  // hits this run or all of them.
  it.each(['its own', 'that of all runs'])('ends the wait for a repair: %s', async (kind) => {
    const { play, runs, stop, ports, expectNothingLeft } = await bench();
    ports.launcher.asegura.mockImplementation(forever);
    const running = play(BROKEN);
    await until(() => ports.launcher.asegura.mock.calls.length);
    if (kind === 'its own') stop();
    else ports.processes.killAllRuns();
    expect([await running, runs().length]).toEqual([STOPPED_IDLE, 1]);
    await expectNothingLeft();
  });
});

it.each<[string, Step[], object]>([
  ['an answer', [TESTS, { do: 'say', text: 'Green.' }], { text: 'Green.', actions: ['ran npm test'], clean: false }],
  ['a failure', [{ do: 'apiError', message: 'no such model' }], { error: expect.stringContaining('no such model') }],
])('%s counts a minute after it when the CLI stays', async (_what, steps, expected) => {
  // Unlike any other timer's.
  setWaits(waits, { staysAfterAnswer: 59_999 });
  const { play, context, clock, expectNothingLeft } = await bench();
  const after = vi.spyOn(context.services.clock, 'after');
  // The answer needs a `finish` to complete its turn; the API error ends the turn by itself.
  const running = play([...steps, ...(steps.length > 1 ? [{ do: 'finish' } as const] : []), { do: 'hang' }]);
  let isOver = false;
  void running.then(() => {
    isOver = true;
  });
  // The odd length of 59,999 ms identifies the timer. Moving the clock before it is set would not
  // count towards it.
  await until(() => after.mock.calls.some(([ms]) => ms === waits.staysAfterAnswer));
  // One millisecond short, at 59,998, the run must still be open; the last one ends it.
  await clock.advance(waits.staysAfterAnswer - 1);
  expect(isOver).toBe(false);
  await clock.advance(1);
  expect(await running).toMatchObject(expected);
  await expectNothingLeft();
});
