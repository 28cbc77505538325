/*
 * Runs single turns through the real driver and the real slots, with a scripted function in place
 * of the provider and a clock that the test moves. Each script plays the provider's part: it
 * announces children, reports activity, answers or throws. The tests then read the turn's result,
 * the progress told and the processes ended, and check that neither a slot nor a registered run
 * stays behind. Slots and clock belong to one opened driver, but the registry of runs is shared by
 * the module, so every driver gets its own request id.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { describe, expect, it, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../../test/context.ts';
import { createLatency } from '../../latency.ts';
import { killRunsOf, markStopped, procRegistry } from '../../running-turns.ts';
import { createSlots } from '../../slots/index.ts';
import { createGrokDriver } from './driver.ts';
import type { GrokProvider, GrokTurn, GrokTurnResult } from './parts.ts';

type Script = (turn: GrokTurn) => GrokTurnResult | Promise<GrokTurnResult>;

/**
 * Numbers the request ids, so that a stop marked in one test cannot hit the turn of another.
 */
let runs = 0;

/**
 * Opens a driver over one script and hands back the controls of its turn. Only the slots and the
 * latency are real; the credential refresh and the start hook do nothing.
 */
function openDriver(script: Script) {
  const context = testContext();
  const { clock } = context;
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const slots = createSlots(context, {
    pressure: { presionMemoria: () => 1, onPressureDrop: () => () => {} },
    latency: createLatency(context),
    aseguraCredencialFresca: async () => {},
    arranca() {},
  });
  const run = vi.fn(async (turn: GrokTurn) => script(turn));
  // `macApunta` throws each time it is called, yet turns with children still answer, which proves
  // that the driver swallows its failures. The ending of processes is a bare mock, so a child ends
  // only where a test makes it.
  const ports = {
    slots,
    grok: { activeGrokProvider: () => ({ run }) as unknown as GrokProvider },
    processes: { segadoInmediato: vi.fn() },
    effort: { esfuerzoDe: () => 'max' as const },
    macApunta: vi.fn(() => expect.fail('no connector')),
  };
  const { grokRun } = createGrokDriver(context, ports);
  const reqId = `grok${++runs}`;
  const progress: unknown[] = [];
  return {
    ...{ clock, slots, ports, run, reqId, progress },
    play: (readOnly = false) =>
      grokRun({
        ...{ prompt: 'Hello', cwd: '/work', model: 'grok:grok-5', rules: 'Be brief.', reqId, readOnly },
        onProgress: (step) => void progress.push(step),
      }),
    // The mark comes first, so the turn already counts as cancelled when its run is killed. With
    // no run registered yet, the mark alone has to stop it.
    stop() {
      markStopped(clock, reqId);
      killRunsOf(reqId);
    },
    // Used at the end of a turn: a slot not given back or a run not removed would show here.
    expectNothingLeft: () =>
      expect([slots.counts(), procRegistry.size]).toEqual([{ live: 0, reserved: 0, waiting: 0 }, 0]),
  };
}

/**
 * An emitter with a pid is enough for the driver. The null `exitCode` is what Node shows for a
 * child that still runs.
 */
const newChild = (pid: number) => Object.assign(new EventEmitter(), { pid, exitCode: null }) as ChildProcess;

/**
 * The members are laid on the error itself, as a failing provider hands over its actions, text,
 * exit code or proof of harmlessness.
 */
const failWith = (members: object) => () => {
  throw Object.assign(new Error('no credits'), members);
};

describe('a turn', () => {
  it('holds one slot through all the children of its provider, and tells now and then that it lives', async () => {
    const { play, slots, clock, run, ports, progress, reqId, expectNothingLeft } = openDriver(
      async ({ onChild, onActivity }) => {
        // Three children in a row, as when the program is installed or checked before the turn.
        // The count stays at one reserved slot while the registered process changes to the newest
        // pid.
        for (const pid of [11, 12, 13]) {
          onChild(newChild(pid));
          expect([slots.counts(), procRegistry.get(reqId)?.proc?.pid]).toEqual([
            { live: 0, reserved: 1, waiting: 0 },
            pid,
          ]);
          // Twelve reports of activity, one a second over the three children, yet only three
          // "working" steps are expected below: the driver thins them out by time.
          for (let second = 0; second < 4; second++) {
            onActivity();
            // Waits on the test's clock, so the turn goes on only while the test advances it.
            await new Promise<void>((resolve) => clock.after(1_000, resolve));
          }
        }
        return { text: ' Hi ', tokens: 7, actions: ['edit'], hadAction: true };
      },
    );
    const running = play();
    // Three children times four seconds: exactly the time the script needs.
    await clock.advance(12_000);
    expect(await running).toEqual({ text: 'Hi', tokens: 7, actions: ['edit'], hadAction: true });
    expect(run.mock.calls[0]?.[0]).toMatchObject({
      ...{ prompt: 'Hello', cwd: '/work', modelId: 'grok:grok-5', effort: 'max', readOnly: false, rules: 'Be brief.' },
    });
    const working = { label: 'Grok trabajando…', tokens: 0, models: ['Grok'] };
    expect(progress).toEqual([{ label: 'Asking Grok…', tokens: 0, models: ['Grok'] }, working, working, working]);
    expect(ports.macApunta.mock.calls).toEqual([
      [reqId, 11],
      [reqId, 12],
      [reqId, 13],
    ]);
    expectNothingLeft();
  });

  // The two verdicts on a repeat. Harmless means that nothing was done and the turn may run again;
  // doubtful means that something may have been done, so it may not.
  const HARMLESS = { hadAction: false, safeToReplay: true };
  const DOUBTFUL = { hadAction: true, safeToReplay: false };
  const REASON = { error: 'Grok: no credits' };
  const KILLED = { error: expect.stringContaining('El sistema cortó el proceso del agente'), externalKill: true };
  // Each row gives a name, the script, what a normal turn must contain and what a read-only turn
  // must contain. Mostly a read-only turn turns an unproven failure into a harmless one, but
  // reported work or an explicit doubt stays doubtful even there.
  it.each<[string, Script, object, object]>([
    [
      'an empty answer',
      () => ({ text: ' \n', hadAction: false }),
      { error: 'Grok returned an empty response.', ...HARMLESS },
      HARMLESS,
    ],
    [
      'an empty answer after work',
      () => ({ actions: ['edit'], hadAction: true }),
      DOUBTFUL,
      { ...DOUBTFUL, actions: ['edit'] },
    ],
    ['an unknown failure', failWith({}), { ...REASON, ...DOUBTFUL }, { ...REASON, ...HARMLESS }],
    ['a failure that is proven to have done nothing', failWith(HARMLESS), { ...REASON, ...HARMLESS }, HARMLESS],
    [
      'a failure after an action',
      failWith({ actions: ['edit'], text: 'Hm', tokens: 3 }),
      { ...DOUBTFUL, text: 'Hm', tokens: 3, actions: ['edit'] },
      DOUBTFUL,
    ],
    ['a doubtful failure', failWith(DOUBTFUL), DOUBTFUL, DOUBTFUL],
    [
      'a kill from outside',
      failWith({ code: null, signal: 'SIGKILL' }),
      { ...KILLED, ...DOUBTFUL },
      { ...KILLED, ...HARMLESS },
    ],
    [
      'one without a signal after an action',
      failWith({ code: null, actions: ['edit'] }),
      { ...KILLED, ...DOUBTFUL },
      DOUBTFUL,
    ],
  ])('tells of %s whether it may be repeated', async (_, script, normal, readOnly) => {
    const { play, expectNothingLeft } = openDriver(script);
    // The same script runs twice under one request id, so the first turn must have left nothing
    // that disturbs the second.
    expect(await play()).toMatchObject(normal);
    expect(await play(true)).toMatchObject(readOnly);
    expectNothingLeft();
  });
});

describe('a stop', () => {
  const STOPPED = { text: '', tokens: 0, aborted: true };

  // The child is known here, so the stop goes to the process and the turn waits for the provider's
  // own failure. That failure brings the actions done so far, which is why the result is not safe
  // to replay.
  it('ends the child that runs, whose failure is none', async () => {
    const child = newChild(11);
    const { play, stop, clock, ports, expectNothingLeft } = openDriver(({ onChild }) => {
      onChild(child);
      const killed = Object.assign(new Error('killed'), { actions: ['edit'] });
      // Settles only when the child emits 'close', which the mock of the ending does.
      return new Promise((_, reject) => child.once('close', () => reject(killed)));
    });
    ports.processes.segadoInmediato.mockImplementation((ended) => ended.emit('close'));
    const running = play();
    // Advancing by nothing lets the pending steps run, so the provider has its child before the
    // stop.
    await clock.advance(0);
    stop();
    expect(await running).toMatchObject({ ...STOPPED, actions: ['edit'], hadAction: true, safeToReplay: false });
    expectNothingLeft();
  });

  // No child exists yet, so the turn ends at once while the script sleeps on for a minute. When
  // the child appears at last it must be ended immediately, and the late error must disturb
  // nobody.
  it('does not wait for an installation, which starts nothing for it any more', async () => {
    const child = newChild(11);
    const { play, stop, clock, ports, expectNothingLeft } = openDriver(async ({ onChild, isAborted }) => {
      await new Promise<void>((resolve) => clock.after(60_000, resolve));
      expect(isAborted()).toBe(true);
      onChild(child);
      throw new Error('late');
    });
    const running = play();
    await clock.advance(0);
    stop();
    expect(await running).toMatchObject(STOPPED);
    expectNothingLeft();
    await clock.advance(60_000);
    expect(ports.processes.segadoInmediato).toHaveBeenCalledWith(child);
  });

  // The mark precedes the turn, so it ends before the provider is called at all.
  it('before the start leaves the provider alone', async () => {
    const { play, stop, run } = openDriver(() => ({ text: 'Hi' }));
    stop();
    expect([await play(), run.mock.calls]).toEqual([STOPPED, []]);
  });
});

// Only a 401 that concerns Grok's own service counts. The same status from an MCP server, a mere
// number 401 and a 403 do not.
test.each<[string, boolean]>([
  ['Grok: API error (status 401 Unauthorized): no auth context', true],
  ['Grok: responses API returned 401 (Unauthorized)', true],
  ['Grok: HTTP 401', true],
  ['Grok: unauthorized [401]', true],
  ['Grok: MCP server docs: status 401 Unauthorized', false],
  ['Grok: read 401 lines', false],
  ['Grok: status 403 Forbidden', false],
])('%j is a refused session: %s', (error, isOne) => {
  const { ports } = openDriver(() => ({}));
  expect(createGrokDriver(testContext(), ports).grokSinSesion(error)).toBe(isOne);
});
