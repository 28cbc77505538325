/*
 * Checks how the local server is started, found ready, restarted and ended, with no real process
 * and no real waiting. Each test calls open() for its own set: a clock moved by hand, fake
 * children that exit when told, and mocks for the ports. It speaks for the newest child through
 * say() or isReady(), ends it, then advances the clock until the next try is due.
 */
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { createLocalServer } from './server.ts';

const SECOND = 1000;

function childProcess() {
  const child = Object.assign(new EventEmitter(), {
    pid: 1,
    stdin: new PassThrough(),
    stdout: new PassThrough(),
    stderr: new PassThrough(),
    exitCode: null as number | null,
    signalCode: null as string | null,
    kill: vi.fn((signal = 'SIGTERM') => child.end(null, signal)),
    // The codes are set before the event goes out, so a listener that reads them already finds the
    // process ended.
    end(code: number | null, signal: string | null = null) {
      Object.assign(child, { exitCode: code, signalCode: signal });
      child.emit('exit', code, signal);
    },
  });
  return child;
}

function open() {
  const clock = manualClock();
  const children: ReturnType<typeof childProcess>[] = [];
  const ports = { port: 4100, log: vi.fn(), isBack: vi.fn() };
  const refusals: Error[] = [];
  // A queued refusal is thrown before a child is recorded, so children counts only the processes
  // that did start.
  function run() {
    const refusal = refusals.pop();
    if (refusal) throw refusal;
    const child = childProcess();
    children.push(child);
    return child as never;
  }
  const server = createLocalServer({ clock }, { ...ports, run });
  const latest = () => children.at(-1) ?? expect.fail('It was never started.');
  async function say(...pieces: string[]): Promise<void> {
    for (const piece of pieces) latest().stdout.write(piece);
    await clock.advance(0);
  }
  return {
    ...ports,
    server,
    clock,
    children,
    refusals,
    latest,
    say,
    isReady: () => say('telvano-web listening on 127.0.0.1:4100\n'),
  };
}

// The second case first writes 70,000 characters, more than the 65,536 that are kept. The third
// puts 60,000 on each side of the line, so the text searched is longer than what is kept.
test.each([
  ['in two pieces', ['telvano-web listening on 127.', '0.0.1:4100\n']],
  [
    'after much else',
    [...Array.from({ length: 70 }, () => 'x'.repeat(1000)), 'telvano-web listening on 127.0.0.1:4100'],
  ],
  ['before much else', ['x'.repeat(60_000), `telvano-web listening on 127.0.0.1:4100\n${'x'.repeat(60_000)}`]],
])('a server counts as there once it says so, also %s', async (_, pieces) => {
  const { server, say, latest } = open();
  const started = server.start();
  expect(server.isLive()).toBe(false);
  await say(...pieces);
  await started;
  expect(server.isLive()).toBe(true);
  latest().end(1);
  expect(server.isLive()).toBe(false);
});

test('a first start that fails or takes too long is told', async () => {
  const ending = open();
  // The expectation is attached before the exit, so the rejection has a handler when it comes.
  const ended = expect(ending.server.start()).rejects.toThrow('stopped before it was ready (port 4100 in use?)');
  ending.latest().end(3);
  await ended;
  const silent = open();
  const late = expect(silent.server.start()).rejects.toThrow('local server did not start');
  await silent.clock.advance(30 * SECOND);
  await late;
});

test('whatever ends it, it comes back, with longer pauses the more often that happens', async () => {
  const { server, clock, children, latest, isReady, isBack, log } = open();
  void server.start();
  await isReady();
  const pauses: number[] = [];
  for (let exits = 0; exits < 7; exits++) {
    const [count, since] = [children.length, clock.monotonic()];
    // Codes 0 and 1 take turns: an exit without an error leads to a restart just the same.
    latest().end(exits % 2);
    while (children.length === count) await clock.advance(SECOND);
    pauses.push((clock.monotonic() - since) / SECOND);
    await isReady();
  }
  // The pause is one second for each exit counted, this one included. The sixth finds five before
  // it and waits 60 s, as does the seventh.
  expect(pauses).toEqual([1, 2, 3, 4, 5, 60, 60]);
  expect(isBack).toHaveBeenCalledTimes(7);
  expect(log).toHaveBeenCalledWith('[server] too many restarts: next try in 60 s\n');

  // After ten minutes the earlier exits no longer count, so the pause is back to 1 s. The ninth
  // child follows the first and seven restarts.
  await clock.advance(600 * SECOND);
  latest().end(0);
  await clock.advance(SECOND);
  expect(children).toHaveLength(9);
});

test('a system without room for another process is asked again', async () => {
  const { server, clock, children, refusals, latest, isReady, isBack, log } = open();
  void server.start();
  await isReady();
  // The refused try counts as a second exit, hence the 2 s until the one that succeeds.
  refusals.push(new Error('spawn ENOMEM'));
  latest().end(1);
  await clock.advance(SECOND);
  expect(log).toHaveBeenLastCalledWith('[server] spawn ENOMEM\n');
  await clock.advance(2 * SECOND);
  await isReady();
  expect([children.length, isBack.mock.calls.length]).toEqual([2, 1]);
});

test('one that comes back and never serves is ended for the next try, and none starts after a quit', async () => {
  const { server, clock, children, latest, isReady, isBack } = open();
  void server.start();
  await isReady();
  latest().end(1);
  await clock.advance(SECOND);
  const silent = latest();
  await clock.advance(120 * SECOND);
  // The kill makes the fake child exit, and that exit is what schedules the third process.
  expect(silent.kill.mock.calls).toEqual([['SIGKILL']]);
  await clock.advance(2 * SECOND);
  expect([children.length, isBack.mock.calls]).toEqual([3, []]);
  await isReady();
  const saving = latest();
  // This child outlives the signal, as one still saving would, so the second end() finds it
  // running.
  saving.kill.mockImplementation(() => {});
  for (let ends = 0; ends < 2; ends++) server.end();
  saving.end(0);
  await clock.advance(600 * SECOND);
  // A second signal could cut its writes short.
  expect([children.length, saving.kill.mock.calls]).toEqual([3, [[]]]);
});
