/*
 * Runs real shell processes against a test clock: signals, exits and pipes are real, while the
 * waits before a KILL or a forced close pass only when a test advances the clock. The tests go
 * from stopping one child, through output held open after an exit, to ending every run at a quit.
 * Many scripts print a process id, so that a test can check whether that process is still running
 * after its parent has gone.
 */
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { describe, expect, test, vi } from 'vitest';
import {
  endWithTest,
  gone,
  openProcesses,
  PLAIN,
  STUBBORN_LEADER,
  STUBBORN_MEMBER,
} from '../../../../test/agent-processes.ts';
import { isRunning } from '../../../../test/processes.ts';
import { waits } from '../../waits.ts';
import { procRegistry, registerRun } from '../running-turns.ts';

/**
 * Real milliseconds, not those of the test clock. It resolves to false so that a race can tell it
 * from the work it is raced against.
 */
const pause = (ms: number) => new Promise<false>((resolve) => setTimeout(resolve, ms, false));

describe('a stop', () => {
  test('sends no KILL when TERM was enough', async () => {
    const { start, segadoInmediato, signals, grace, liveProcs } = openProcesses();
    const { child, id, close } = await start(PLAIN);
    segadoInmediato(child);
    segadoInmediato(child);
    // Two stops must send one TERM. The negative id addresses the whole process group, and letting
    // the grace time pass afterwards must add no KILL.
    await close;
    await grace();
    expect([signals(), liveProcs.size]).toEqual([[[-id, 'SIGTERM']], 0]);
  });

  test.each([
    ['a leader that ignores TERM', STUBBORN_LEADER, false],
    ['a member that ignores TERM and outlives its leader', STUBBORN_MEMBER, true],
  ])('kills %s', async (_, script, leaderExits) => {
    const { start, segadoInmediato, grace } = openProcesses();
    const { child, pid, exit } = await start(script);
    segadoInmediato(child);
    if (leaderExits) await exit;
    // Without this check the test would also pass if TERM had been enough. In the second case the
    // leader has already exited by now, so the KILL must still reach the group it left behind.
    expect(isRunning(pid)).toBe(true);
    await grace();
    await gone(pid);
  });

  test('reaches what a child left in its group when it exited by itself', async () => {
    const { start, segadoInmediato } = openProcesses();
    // The shell prints the id of the background `sleep` and exits, leaving it in the group.
    const { child, pid, exit } = await start('sleep 600 & echo $!');
    await exit;
    segadoInmediato(child);
    await gone(pid);
  });

  test('closes a child whose pipes a process outside its group holds open', async () => {
    const { start, segadoInmediato, grace } = openProcesses();
    // `setsid` moves the process to a session and group of its own, out of reach of the group's
    // signal, but it keeps the inherited pipes. Node emits "close" only once the pipes are closed,
    // so they have to be given up on this side while the process lives on.
    const { child, pid, exit, close } = await start(`setsid sh -c '${PLAIN}' & wait`);
    segadoInmediato(child);
    await exit;
    await grace();
    await close;
    expect(isRunning(pid)).toBe(true);
  });

  test("spares the group of a new process that has the leader's id", async () => {
    const { start, segadoInmediato, grace, kill, signals } = openProcesses();
    const { child, id, exit } = await start(STUBBORN_MEMBER);
    segadoInmediato(child);
    await exit;
    // From here on a signal to any id seems to succeed, though nothing is sent. With the leader
    // gone, that looks as if its id were in use again, and a KILL could hit a stranger's group.
    kill.mockImplementation(() => {});
    await grace();
    expect(signals()).toEqual([[-id, 'SIGTERM']]);
  });

  test('ends a child without a group of its own, and signals nothing under its id afterwards', async () => {
    const { start, segadoInmediato, killTree, grace, kill } = openProcesses();
    // The empty options leave out `detached`, so the child shares the group of the test and must
    // be signalled by itself.
    const { child, exit } = await start(PLAIN, {});
    segadoInmediato(child);
    expect(await exit).toEqual([null, 'SIGTERM']);
    // Forgets the calls made so far, so the last check covers only what comes after the exit, when
    // the system may give the id to another process.
    kill.mockClear();
    killTree(child);
    await grace();
    expect(kill).not.toHaveBeenCalled();
  });
});

describe('output that outlives its program', () => {
  const GRACE = 10_000;

  test.each<[string, string, boolean]>([
    ['stops what holds it', PLAIN, false],
    ['leaves alone what has left the group', `setsid sh -c '${PLAIN}'`, true],
  ])('is read to its end, and closing it %s', async (_, holder, survives) => {
    const { spawn, clock } = openProcesses();
    // The shell exits with 3 at once, while two background jobs still hold its output; "late" is
    // printed 0.2 real seconds later.
    const child = spawn('sh', ['-c', `(${holder}) & (sleep 0.2; echo late) & exit 3`], { detached: true });
    const closed = once(child, 'close');
    let printed = '';
    child.stdout?.on('data', (text) => {
      printed += text;
    });
    // The poll runs in real time and the test clock stands still, so nothing may close the output
    // before "late" has been read.
    await expect.poll(() => printed).toMatch(/^\d+\nlate\n$/);
    const pid = Number.parseInt(printed, 10);
    endWithTest(pid);
    expect(child.exitCode).toBe(3);
    // Two seconds of silence on the test clock are enough to close the output. The close still
    // carries the program's own exit code, 3.
    await clock.advance(GRACE / 5);
    expect(await closed).toEqual([3, null]);
    if (survives) expect(isRunning(pid)).toBe(true);
    else await gone(pid);
  });

  test('ends also when a talkative process never lets it fall silent', async () => {
    const { start, clock } = openProcesses();
    const { child, exit, close } = await start('while sleep 0.001; do echo more; done & echo $!');
    await exit;
    const output = child.stdout as Socket;
    output.resume();
    let looks = 0;
    while (!output.destroyed) {
      const { bytesRead } = output;
      // Waits for new bytes before each step of the clock, so that every look finds the output
      // still growing. Otherwise a slow machine could pass for silence, and the test would not
      // reach the upper limit.
      await expect.poll(() => output.bytesRead, { interval: 1 }).toBeGreaterThan(bytesRead);
      looks += 1;
      await clock.advance(waits.heldOutputLook);
    }
    await close;
    // The extra look allows for the step in which the limit is reached.
    expect(looks).toBeLessThanOrEqual(GRACE / waits.heldOutputLook + 1);
  });
});

describe('a quit', () => {
  /** Lets the clock run until the runs have ended; answers how long that took. */
  async function end({ endAllRuns, clock }: ReturnType<typeof openProcesses>) {
    const before = clock.monotonic();
    const ended = endAllRuns().then(() => true);
    // Each round gives the real processes up to 5 ms to die before the clock moves one look
    // further. The result is therefore time on the test clock, not real time.
    while (!(await Promise.race([ended, pause(5)]))) await clock.advance(waits.endLook);
    return clock.monotonic() - before;
  }

  test('lets an agent end what it started elsewhere, and waits no longer than that takes', async () => {
    const app = openProcesses();
    // On TERM the shell itself kills the `setsid` child, which the group's signal cannot reach. An
    // early KILL of the shell would leave that child running.
    const { pid } = await app.start(`trap 'kill $!; exit' TERM; setsid sh -c '${PLAIN}' & wait`);
    registerRun('waiting', { kill: vi.fn() });
    expect(await end(app)).toBeLessThan(waits.killAfterTerm);
    await gone(pid);
    // One signal in all: the TERM sufficed. The registered run without a child must not hold up
    // the quit either, and is gone from the registry.
    expect([procRegistry.size, app.liveProcs.size, app.signals().length]).toEqual([0, 0, 1]);
  });

  test('kills whatever ignores it after two seconds, also what is being stopped already', async () => {
    const app = openProcesses();
    const [run, stopped] = await Promise.all([app.start(STUBBORN_LEADER), app.start(STUBBORN_MEMBER)]);
    app.segadoInmediato(stopped.child);
    await stopped.exit;
    // Exactly the full wait, as both groups ignore TERM. The stop that was already under way
    // neither shortens nor prolongs it.
    expect(await end(app)).toBe(waits.killAfterTerm);
    for (const { pid } of [run, stopped]) await gone(pid);
  });
});

describe('ending all runs', () => {
  test('leaves only the untracked child, without waiting for any timer', async () => {
    // One child for each way of being known: a registered run, one already being stopped, one that
    // is only tracked, and one without its own group. The clock is never advanced, so a KILL that
    // hung on a timer would not come.
    const { start, ready, spawnUntracked, segadoInmediato, killAllRuns, liveProcs } = openProcesses();
    const installer = await ready(spawnUntracked('sh', ['-c', PLAIN], { detached: true }));
    const [run, stopped, unregistered, groupless] = await Promise.all([
      start(STUBBORN_MEMBER),
      start(STUBBORN_MEMBER),
      start(STUBBORN_MEMBER),
      start(STUBBORN_LEADER, {}),
    ]);
    // `expect.fail` throws, so this run cannot be stopped. Its error must not escape, nor keep the
    // others from ending.
    registerRun('broken', { kill: () => expect.fail('cannot stop') });
    registerRun('run', { kill: () => segadoInmediato(run.child) });
    segadoInmediato(stopped.child);
    await stopped.exit;

    killAllRuns();
    expect([procRegistry.size, liveProcs.size]).toEqual([0, 0]);
    for (const { pid } of [run, stopped, unregistered, groupless]) await gone(pid);
    expect(isRunning(installer)).toBe(true);
  });

  test('once the quit is final, a new child dies at once', async () => {
    const { spawn, exec, refuseNewChildren } = openProcesses();
    refuseNewChildren();
    // Both children do start, and both ways of starting one are covered. No stop is asked for and
    // the clock stands still, so the KILL has to come from the start itself.
    const children = [spawn('sleep', ['600']), exec('sleep 600', {}, () => {})];
    for (const ending of await Promise.all(children.map((child) => once(child, 'exit'))))
      expect(ending).toEqual([null, 'SIGKILL']);
  });
});
