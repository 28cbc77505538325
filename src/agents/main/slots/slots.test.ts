/*
 * Runs the admission of agent turns to slots on a clock the tests move by hand, and checks who
 * launches in which second, what each chat is told meanwhile, and that nothing stays taken. A
 * bench wires the real slots to faked parts: the pressure level, the process probe, the credential
 * renewal and child processes that end only when told. Most tests ask for turns, advance the
 * clock, end children or change the level, then compare the recorded launches and counts. Stop
 * marks, priorities, barriers and the run registry live in modules that all tests share, so each
 * test has to leave them empty. The last test mixes all these steps at random.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { randomFrom } from '../../../../test/random.ts';
import { createTurnScope, inTurnScope, sesionSuscripcion } from '../../../accounts/main/turn-scope.ts';
import type { CliHouse } from '../../../accounts/records.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { GiB } from '../../../base/sizes.ts';
import type { RunProgress } from '../../records.ts';
import { _barreraCli, raiseBarrier } from '../barriers.ts';
import { createLatency } from '../latency.ts';
import {
  _reqsEnEspera,
  _reqsPrioritarios,
  killRegisteredRuns,
  killRunsOf,
  markStopped,
  procRegistry,
  raizDe,
  registerRun,
  turnoCancelado,
} from '../running-turns.ts';
import { createSlots, type Launch } from './index.ts';
import { cliMaxOf, type PressureLevel } from './levels.ts';

const IDLE = { live: 0, reserved: 0, waiting: 0 };

/** Room for three agents at level 1 and for one at level 2. An id that begins with "p" is a person's turn. */
function setUp(level: PressureLevel) {
  const context = testContext();
  const { clock } = context;
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const existing = new Set<number>();
  // The queue probes a process with signal 0 and drops its slot when the probe throws. Taking an
  // id out of `existing` without emitting an event thus plays a process that vanished unnoticed.
  context.services.machine.kill = (pid) => {
    if (!existing.has(pid)) throw new Error('ESRCH');
  };
  // The queue cancels its subscription and makes a new one at each look, so this set must support
  // removal while listeners run.
  const dropListeners = new Set<() => void>();
  const ports = {
    pressure: {
      presionMemoria: vi.fn(() => level),
      onPressureDrop(listener: () => void) {
        dropListeners.add(listener);
        return () => void dropListeners.delete(listener);
      },
    },
    latency: createLatency(context),
    aseguraCredencialFresca: vi.fn(async () => {}),
    arranca: vi.fn(),
  };
  const slots = createSlots(context, ports);
  const children = new Map<string, ChildProcess>();
  /** The children in the order of their launches, with the second of each. */
  const launched: Record<string, number> = {};
  /** What the chats hear of their waits, with the second of each. */
  const told: [at: number, reqId: string, waits: string | undefined][] = [];
  // Ids count up from 1 in launch order, so tests may name them outright: the second child has id
  // 2. The queue ignores a child whose id is 0 or missing, so 0 stands for no process here.
  let lastPid = 0;

  // Adds the process to `existing` before anyone counts it: otherwise the look that follows its
  // counting would find it dead and free its slot at once.
  function newChild(name: string): ChildProcess {
    const child = Object.assign(new EventEmitter(), { pid: ++lastPid }) as ChildProcess;
    existing.add(lastPid);
    children.set(name, child);
    launched[name] = clock.monotonic() / 1000;
    return child;
  }

  function run(reqId: string, house: CliHouse = 'claude', ready?: Promise<unknown>) {
    // The mark goes on the root of the id, so the sub-turns p1_a and p1_b both count as a
    // person's.
    if (reqId.startsWith('p')) _reqsPrioritarios.add(raizDe(reqId));
    const onProgress = ({ waits }: RunProgress) => void told.push([clock.monotonic() / 1000, reqId, waits]);
    // The turn lasts until its child emits 'exit'. Until then the promise stays open, so callers
    // that do not want to wait for the end must not await `run`.
    const launch: Launch<void> = (occupy) => {
      const child = newChild(reqId);
      occupy(child);
      return new Promise((resolve) => child.once('exit', () => resolve()));
    };
    return slots.withSlot(house, { reqId, onProgress }, launch, ready);
  }

  // Waits left in the registry and marks of persons would leak into the next test. The clock moves
  // on once more so that timers still due within eleven minutes run before the bench is given up.
  onTestFinished(async () => {
    killRegisteredRuns();
    _reqsPrioritarios.clear();
    await clock.advance(11 * MINUTE);
    log.mockRestore();
  });

  return {
    ...slots,
    ...ports,
    clock,
    log,
    existing,
    children,
    launched,
    told,
    newChild,
    run,
    // Does not await the turns, which may wait for long. Advancing by 0 lets the promises settle,
    // so that a launch possible now is recorded before the next step.
    async ask(...ids: string[]) {
      for (const id of ids) void run(id);
      await clock.advance(0);
    },
    // The id goes first, so that a look set off by the exit already finds the process gone. An
    // unknown name removes id 0, which is never in the set.
    async end(name: string) {
      existing.delete(children.get(name)?.pid ?? 0);
      children.get(name)?.emit('exit');
      await clock.advance(0);
    },
    // The mark refuses what the turn asks for later; the kill wakes what is waiting now. Either
    // alone would miss half of them.
    stop(reqId: string) {
      markStopped(clock, reqId);
      killRunsOf(reqId);
    },
    // Only a fall of the level calls the listeners. After a rise, or with `tell` off, the queue
    // learns of the change at its next look.
    setLevel(next: PressureLevel, { tell = true } = {}) {
      const dropped = next < level;
      level = next;
      // Iterates over a copy: each call makes the queue unsubscribe and subscribe again, and a
      // live set would visit the listener added anew without end. The level is already set, since
      // listeners read it at once.
      if (dropped && tell) for (const listener of [...dropListeners]) listener();
    },
  };
}

type Bench = ReturnType<typeof setUp>;

// Both figures matter: 64 cores have room for 4 with 29 GiB but for 5 with 256, while no known
// cores give 3 even with 64 GiB.
test.each([
  [0, 64, 3],
  [4, 8, 3],
  [12, 24, 4],
  [64, 29, 4],
  [16, 32, 5],
  [64, 256, 5],
])('%i cores and %i GiB have room for %i', (cores, memory, expected) => {
  expect(cliMaxOf({ cores, totalMemory: memory * GiB })).toBe(expected);
});

describe('who enters when', () => {
  /** Words are turns that ask; "-x" ends the child of x, "=x" its turn, "L2" sets the level, a number waits seconds. */
  async function play(bench: Bench, script: string) {
    // Each step settles before the next, so everything one word sets off carries the same second.
    // Waits are relative: "5 p2 10" reaches second 15.
    for (const step of script.split(' ')) {
      if (/^\d/.test(step)) await bench.clock.advance(Number(step) * 1000);
      else if (step[0] === 'L') bench.setLevel(Number(step[1]) as PressureLevel);
      else if (step[0] === '-') await bench.end(step.slice(1));
      else if (step[0] === '=') bench.releaseEarlyEntry(step.slice(1));
      else await bench.ask(step);
    }
    // A script may end with a step that does not wait, such as "L1" or "=p3". The turns it lets in
    // launch only after their promises have run.
    await bench.clock.advance(0);
  }

  // The values are the seconds of launch; who is missing never launched. In the case of the
  // resting clock, p1 waits 2 seconds, 100 critical ones do not count, and 3 more make up the 5 of
  // an early entry: 105. In the case without the early entry, p2 and p3 ask at 5; p2 enters after
  // 300 seconds at 305, and p3 30 seconds later, because under a warning late entries keep that
  // distance.
  test.each<[string, string, Record<string, number>]>([
    [
      'of five typed turns the fourth enters early, the fifth waits',
      'p1 p2 p3 p4 p5 299',
      { p1: 0, p2: 0, p3: 0, p4: 5 },
    ],
    ['background work enters after five minutes', 'a b c d 600', { a: 0, b: 0, c: 0, d: 300 }],
    ['under a warning it does so one by one', 'L2 a b c d 3600', { a: 0, b: 300, c: 330, d: 360 }],
    ['persons go first, in their order', 'L2 a b p1 c p2 -a 1 -p1 1 -p2 1 -b', { a: 0, p1: 0, p2: 1, b: 2, c: 3 }],
    [
      'nothing enters at the critical level, and all that fits at its end',
      'L4 a p1 b c 3600 L1',
      { p1: 3600, a: 3600, b: 3600 },
    ],
    ['the clock rests at the critical level and goes on from there', 'L2 a p1 2 L4 100 L2 10', { a: 0, p1: 105 }],
    [
      'of two sub-turns one enters early, and the wait of the other counts',
      'a b c p1_a p1_b 600',
      { a: 0, b: 0, c: 0, p1_a: 5, p1_b: 300 },
    ],
    [
      'a person without the early entry has the long wait, too',
      'L2 a p1 5 p2 p3 3600',
      { a: 0, p1: 5, p2: 305, p3: 335 },
    ],
    [
      'the end of its turn frees the early entry for whoever has waited longest',
      'L2 a p1_g 5 =p2 p3 10 =p1 p4 50 =p3 5',
      { a: 0, p1_g: 5, p3: 15, p4: 65 },
    ],
  ])('%s', async (_, script, expected) => {
    const bench = setUp(1);
    await play(bench, script);
    // Compares lists of entries rather than objects, since equality of objects would ignore the
    // order of the launches.
    expect(Object.entries(bench.launched)).toEqual(Object.entries(expected));
  });

  test('a person who finds a free slot takes it ahead of waiting background work', async () => {
    const { ask, existing, launched } = setUp(2);
    await ask('a', 'b');
    // The process of a is gone, but no event says so. The look that p1's own arrival causes finds
    // this out, and it serves the persons' line first, so b goes on waiting.
    existing.clear();
    await ask('p1');
    expect(Object.keys(launched)).toEqual(['a', 'p1']);
  });

  test('a recovery and a vanished process are noticed although no turn ends, and then nothing ticks', async () => {
    const { ask, setLevel, clock, existing, launched, pressure, counts } = setUp(2);
    await ask('a', 'b', 'c', 'd');
    // The queue is not told, so it must notice by itself: its look at second 1 finds room for
    // three and lets in b and c. At second 2 it finds all three gone and lets in d.
    setLevel(1, { tell: false });
    await clock.advance(1_000);
    existing.clear();
    await clock.advance(1_000);
    expect(launched).toEqual({ a: 0, b: 1, c: 1, d: 2 });
    existing.clear();
    await clock.advance(MINUTE);
    // Each look reads the level, so an hour without a call proves that no timer is left. The
    // minute before gives the slower sweep, used while nobody waits, time to find d gone.
    pressure.presionMemoria.mockClear();
    await clock.advance(HOUR);
    expect([counts(), pressure.presionMemoria.mock.calls]).toEqual([IDLE, []]);
  });

  test('changes of the level and entries without a slot are logged', async () => {
    const bench = setUp(1);
    // The rise to level 2 is logged only when p1 asks, as the queue is not told of rises. With two
    // at work and room for one, p1 then enters by time at second 5.
    await play(bench, 'a b L2 p1 5');
    expect(bench.log.mock.calls.flat()).toEqual([
      '[ZUV] presión de memoria del sistema: 1 (1 normal, 2 aviso, 4 crítica) → caben 3 agente(s) a la vez',
      '[ZUV] presión de memoria del sistema: 2 (1 normal, 2 aviso, 4 crítica) → caben 1 agente(s) a la vez',
      '[ZUV] cola de agentes: se entra sin hueco tras esperar (1)',
    ]);
  });
});

describe('a slot', () => {
  test('starts the worked time and the stopwatch at admission, not before', async () => {
    const { ask, end, clock, arranca, latency } = setUp(2);
    await ask('a', 'b');
    await clock.advance(700);
    // After admission a has left the registry, while b is still there under the key of its wait. A
    // start of b at this point would count 700 ms of queueing as work.
    expect([arranca.mock.calls, [..._reqsEnEspera], [...procRegistry.keys()]]).toEqual([[['a']], ['b'], ['b_cola']]);
    await end('a');
    expect([arranca.mock.calls, _reqsEnEspera.size, procRegistry.size]).toEqual([[['a'], ['b']], 0, 0]);
    expect(latency.resumen('b')).toMatchObject({ tramos: { 'T4_proveedor→T5_enviado': 700 }, datos: { pid: 2 } });
  });

  test.each<[string, (bench: Bench) => Promise<unknown>, string | undefined]>([
    [
      'the credential cannot be renewed',
      ({ aseguraCredencialFresca, run }) => {
        // Fails only the first renewal. That of b, which comes next, has to succeed for b to show
        // that the slot was passed on.
        aseguraCredencialFresca.mockRejectedValueOnce(new Error('no lease'));
        return run('a');
      },
      'no lease',
    ],
    ['the launch throws', ({ withSlot }) => withSlot('claude', { reqId: 'a' }, () => expect.fail('E2BIG')), 'E2BIG'],
    ['the launch starts nothing', ({ withSlot }) => withSlot('claude', { reqId: 'a' }, () => undefined), undefined],
    [
      'the child has no id',
      ({ withSlot }) => withSlot('claude', { reqId: 'a' }, (occupy) => occupy(new EventEmitter() as ChildProcess)),
      undefined,
    ],
  ])('goes to the next turn when %s', async (_, first, expected) => {
    const bench = setUp(2);
    // Turns a failure into its message, so that thrown and returned endings compare alike, and
    // handles the rejection before b asks.
    const outcome = first(bench).catch((failure: Error) => failure.message);
    await bench.ask('b');
    // There is room for one at this level, so b launching at second 0 proves that the first turn
    // gave its place back without any child ending.
    expect([await outcome, bench.launched, bench.counts()]).toEqual([expected, { b: 0 }, { ...IDLE, live: 1 }]);
  });

  test('that is kept goes to the next turn when the work settles, however it does', async () => {
    const { withSlot, ask, clock, launched, counts } = setUp(2);
    const failing = async () => {
      await new Promise<void>((resolve) => clock.after(9_000, resolve));
      throw new Error('late');
    };
    // The expectation is attached before the clock moves, so the rejection at second 9 has a
    // handler when it comes.
    const outcome = expect(withSlot('grok', { reqId: 'a' }, (_occupy, keep) => keep(failing()))).rejects.toThrow(
      'late',
    );
    await ask('b');
    await clock.advance(8_000);
    // Kept work has no process to count, so its place stays a reservation: nothing live, one
    // reserved. b is background work and gets no early entry at second 5.
    expect([launched, counts()]).toEqual([{}, { live: 0, reserved: 1, waiting: 1 }]);
    await clock.advance(1_000);
    await outcome;
    expect([launched, counts()]).toEqual([{ b: 9 }, { ...IDLE, live: 1 }]);
  });

  test('can be freed before the exit, and a late close does not free the next owner of the id', async () => {
    const { ask, children, sueltaHuecoCli, countChild, liveCount } = setUp(1);
    await ask('a', 'b');
    sueltaHuecoCli(2);
    // The second call finds the id already removed and must not count a's slot as free, which
    // would leave 0 instead of 1.
    sueltaHuecoCli(2);
    expect(liveCount()).toBe(1);
    children.get('a')?.emit('exit');
    expect(liveCount()).toBe(0);
    // Plays the system giving id 1 to a new process. The exit of a has already freed that id, so
    // its later 'close' must do nothing, or the new owner would lose its slot while it works.
    countChild(Object.assign(new EventEmitter(), { pid: 1 }) as ChildProcess);
    children.get('a')?.emit('close');
    expect(liveCount()).toBe(1);
  });

  test('is taken by a call that never queues, too', async () => {
    const { countChild, newChild, hayHuecoCli, sobraHuecoCli, ask, end, launched } = setUp(1);
    // With room for three, the children leave 2, 1 and 0 slots free. One free slot is enough for
    // the first answer, while the second needs more than one.
    const room = ['x', 'y', 'z'].map((name) => {
      countChild(newChild(name));
      return [hayHuecoCli(), sobraHuecoCli()];
    });
    expect(room).toEqual([
      [true, true],
      [true, false],
      [false, false],
    ]);
    await ask('a');
    expect(launched.a).toBeUndefined();
    await end('y');
    expect(launched.a).toBe(0);
  });
});

describe('the credential scope', () => {
  const scopeOf = (name: string) => createTurnScope('/profile', 'claude', name);

  describe.each([
    ['its own', scopeOf('own')],
    ['none', null],
  ])('of a waiter with %s', (_, own) => {
    test.each<[string, (bench: Bench) => unknown]>([
      ["another turn's exit", ({ end }) => end('a')],
      ['a drop of the level', ({ setLevel }) => setLevel(1)],
      ['a timer', ({ clock }) => clock.advance(5_000)],
    ])('holds after %s let it in', async (_, makeRoom) => {
      // Room for one, so the turn under test waits behind a. The renewal is replaced only after a
      // has entered, so that `seen` holds nothing of a.
      const bench = setUp(2);
      await bench.ask('a');
      const seen: unknown[] = [];
      const look = async () => void seen.push(sesionSuscripcion());
      bench.aseguraCredencialFresca.mockImplementation(look);
      // `withSlot` is called directly here, without the helper that marks persons. Unmarked, p1
      // would not get in by the timer after 5 seconds.
      _reqsPrioritarios.add('p1');
      const turn = async () => {
        await bench.withSlot('claude', { reqId: 'p1' }, look);
        await look();
      };
      const over = own ? inTurnScope(own, turn) : turn();
      // Whatever makes room runs in a foreign scope, and so would a continuation that took over
      // the scope of whoever granted the slot. The waiter must see its own at the renewal, in the
      // launch and after the slot.
      await inTurnScope(scopeOf('other'), () => makeRoom(bench));
      await over;
      expect(seen).toEqual([own, own, own]);
    });
  });
});

describe('the chat of a turn that has not begun', () => {
  const FULL = 'Ya trabajan los 3 agentes que aguanta este equipo';
  const PREPARED = 'Se está preparando Claude';

  test.each<[string, (bench: Bench) => Promise<unknown>, Bench['told']]>([
    [
      'the reason as it changes, until it enters',
      async ({ ask, end, clock, setLevel }) => {
        await ask('a', 'b', 'c', 'd');
        await clock.advance(10_000);
        await end('a');
        await ask('e');
        await clock.advance(5_000);
        // A rise tells nobody, so e hears of low memory only at the queue's look at second 16. The
        // fall at 20 is told at once, hence both entries for that second.
        setLevel(4);
        await clock.advance(5_000);
        setLevel(1);
        await end('b');
      },
      [
        [1, 'd', FULL],
        [10, 'd', ''],
        [11, 'e', FULL],
        [16, 'e', 'Queda poca memoria libre'],
        [20, 'e', FULL],
        [20, 'e', ''],
      ],
    ],
    [
      "nothing of a short wait, and the end of one that a person's turn cuts short",
      async ({ ask, end, clock }) => {
        await ask('a', 'b', 'c', 'd');
        await clock.advance(900);
        // d has waited 900 ms, less than the second after which a chat is told, so it hears
        // neither a reason nor an end. p1 asks at 0.9 and enters early at 5.9.
        await end('a');
        await ask('p1');
        await clock.advance(MINUTE);
      },
      [
        [1.9, 'p1', FULL],
        [5.9, 'p1', ''],
      ],
    ],
    [
      'nothing after a stop',
      async ({ ask, clock, stop }) => {
        await ask('a', 'b', 'c', 'd', 'e');
        await clock.advance(2_000);
        // No empty text follows for d, although it had been given a reason: a stopped turn says
        // nothing more.
        stop('d');
        await clock.advance(MINUTE);
      },
      [
        [1, 'd', FULL],
        [1, 'e', FULL],
      ],
    ],
    [
      'that its program is being prepared, also once it has waited for that',
      async ({ run, clock }) => {
        void run('a', 'claude', new Promise<void>((resolve) => clock.after(4_000, resolve)));
        await clock.advance(3_000);
        // The barrier goes up at second 3, before `ready` is done at 4, so one wait passes into
        // the other. The chat must not be told twice, and hears the end only at 6.
        const barrier = raiseBarrier('claude');
        await clock.advance(3_000);
        barrier.release();
        await clock.advance(MINUTE);
      },
      [
        [1, 'a', PREPARED],
        [6, 'a', ''],
      ],
    ],
    [
      'that what it waited for has failed: another account may go on',
      async ({ run, clock }) => {
        const ready = new Promise<void>((_, reject) => clock.after(4_000, () => reject(new Error('late'))));
        const failed = expect(run('a', 'claude', ready)).rejects.toThrow('late');
        await clock.advance(MINUTE);
        await failed;
      },
      [
        [1, 'a', PREPARED],
        [4, 'a', ''],
      ],
    ],
    [
      'nothing while another agent of the turn works',
      async ({ ask, end, clock }) => {
        // c shares its root with c_g, which works, so its minute of waiting stays silent. By
        // second 120 no agent of that root is left, and c_fin is told a second later like any
        // other.
        await ask('a', 'b', 'c_g', 'c');
        await clock.advance(MINUTE);
        await end('c_g');
        await ask('d');
        await clock.advance(MINUTE);
        await end('c');
        await ask('e', 'c_fin');
        await clock.advance(2_000);
      },
      [
        [61, 'd', FULL],
        [120, 'd', ''],
        [121, 'e', FULL],
        [121, 'c_fin', FULL],
      ],
    ],
  ])('hears %s', async (_, happen, told) => {
    const bench = setUp(1);
    await happen(bench);
    expect(bench.told).toEqual(told);
  });
});

describe('an update of a CLI', () => {
  test('takes the slot from a turn of its house, which queues again afterwards', async () => {
    const { run, ask, end, clock, launched, aseguraCredencialFresca } = setUp(2);
    const barriers: ReturnType<typeof raiseBarrier>[] = [];
    // The first renewal raises a barrier, so the update begins when a already has its slot but has
    // launched nothing. It must give the slot back, or b could not launch at second 0.
    aseguraCredencialFresca.mockImplementationOnce(async () => void barriers.push(raiseBarrier('claude')));
    await ask('a');
    void run('b', 'codex');
    await clock.advance(0);
    barriers.push(raiseBarrier('claude'));
    // The barriers fall at 60 and 120 seconds. Then b still holds the only slot, and its end at
    // 180 lets a in. The three renewals are one for b and two for a, which renews again after
    // queueing anew.
    for (const barrier of barriers) {
      await clock.advance(MINUTE);
      barrier.release();
    }
    await clock.advance(MINUTE);
    await end('b');
    expect([launched, aseguraCredencialFresca.mock.calls.length]).toEqual([{ b: 0, a: 180 }, 3]);
  });

  test('holds a call without a slot until no barrier is left', async () => {
    // At the critical level no slot is to be had, so the call would hang here if it queued.
    const { whenCliIsQuiet, clock } = setUp(4);
    const early = raiseBarrier('claude');
    const call = whenCliIsQuiet('claude', () => clock.monotonic());
    const npm = raiseBarrier('claude');
    early.release();
    await clock.advance(MINUTE);
    npm.release();
    expect(await call).toBe(MINUTE);
  });
});

describe.each<[string, (bench: Bench) => void]>([
  ['a stop', ({ stop }) => stop('p1')],
  ['the end of all runs', () => killRegisteredRuns()],
])('%s', (_, halt) => {
  test('ends waits in the queue at once, also two under one id', async () => {
    const bench = setUp(2);
    await bench.ask('a');
    // Two turns share one id and thus one registry key. If the second entry replaced the first,
    // one wait would never end.
    const turns = [bench.run('p1'), bench.run('p1'), bench.run('p1_g')];
    halt(bench);
    expect(await Promise.all(turns)).toEqual([null, null, null]);
    // An hour is far beyond the long wait of five minutes, so a waiter left in the queue would
    // have launched by now.
    await bench.clock.advance(HOUR);
    expect([bench.launched, bench.counts()]).toEqual([{ a: 0 }, { ...IDLE, live: 1 }]);
    expect([procRegistry.size, _reqsEnEspera.size, bench.arranca.mock.calls]).toEqual([0, 0, [['a']]]);
  });

  test('ends a wait behind a long update at once', async () => {
    const bench = setUp(1);
    // Barriers outlast the test that raised them: one left up would hold the turns of its house in
    // later tests.
    onTestFinished(raiseBarrier('claude').release);
    const turn = bench.run('p1');
    await bench.clock.advance(12 * MINUTE);
    halt(bench);
    expect([await turn, bench.launched, bench.counts()]).toEqual([null, {}, IDLE]);
  });

  test('ends the wait for a renewal at once, whose late failure troubles nobody', async () => {
    const bench = setUp(2);
    // The renewal fails 9 seconds in, long after the turn has answered at 0. Moving the clock that
    // far shows that the late rejection is handled; vitest reports an unhandled one as an error.
    const renewal = () => new Promise<void>((_, reject) => bench.clock.after(9_000, () => reject(new Error('late'))));
    bench.aseguraCredencialFresca.mockImplementation(renewal);
    const turn = bench.run('p1').then((answer) => [answer, bench.clock.monotonic()]);
    await bench.clock.advance(0);
    halt(bench);
    await bench.clock.advance(0);
    expect(bench.counts()).toEqual(IDLE);
    await bench.clock.advance(9_000);
    expect([await turn, bench.launched]).toEqual([[null, 0], {}]);
  });
});

test('a turn that was stopped before it asks does not wait', async () => {
  const { stop, run } = setUp(4);
  stop('a');
  // The stop names the root, and the sub-turn finds itself stopped too. The clock never moves and
  // the level is critical, so a turn that queued would hang the test.
  expect(await run('a_fin')).toBeNull();
});

test('no waiter takes the slot that the end of all runs frees, with or without a request id', async () => {
  const { ask, run, withSlot, sueltaHuecoCli, counts } = setUp(2);
  await ask('a');
  // Killing a frees its slot in the middle of ending all runs, and the queue hands it on at once.
  // Whoever receives it must see that it is ended as well, launch nothing and give the slot back.
  registerRun('a', { kill: () => sueltaHuecoCli(1) });
  const turns = [withSlot('claude', {}, () => 'launched'), run('b')];
  killRegisteredRuns();
  expect([await Promise.all(turns), counts()]).toEqual([[null, null], IDLE]);
});

test.each([1, 2, 3, 4, 5, 6])('whatever happens, every waiter ends and nothing stays taken (seed %i)', async (seed) => {
  const { below, pick } = randomFrom(seed);
  const bench = setUp(1);
  const { clock, children } = bench;
  const houses: CliHouse[] = ['claude', 'codex'];
  const barriers: ReturnType<typeof raiseBarrier>[] = [];
  const waiting = new Set<string>();
  const halted = new Set<string>();
  const endings = new Set<string>();
  const faults: string[] = [];
  let turns = 0;

  bench.aseguraCredencialFresca.mockImplementation(async () => {
    if (below(3) === 0) await new Promise<void>((resolve) => clock.after(below(4_000), resolve));
    if (below(8) === 0) throw new Error('credential');
  });

  function ask(): void {
    // Each root is used once, so scopes, marks and endings of different turns cannot mix.
    const [root, house] = [`t${++turns}`, pick(houses)];
    const reqId = root + pick(['', '_g']);
    const scope = createTurnScope('/profile', 'claude', root);
    if (below(2) === 0) _reqsPrioritarios.add(root);
    waiting.add(reqId);
    const turn = inTurnScope(scope, () =>
      bench.withSlot(house, { reqId }, (occupy) => {
        // `halted` is needed beside the stop mark, because ending all runs leaves no such mark. A
        // launch despite either, behind a barrier or in a foreign scope is a fault.
        const isBarred = _barreraCli.has(house) || turnoCancelado(reqId) || halted.has(reqId);
        if (isBarred || sesionSuscripcion() !== scope) faults.push(`${reqId} launched`);
        if (below(8) === 0) throw new Error('launch');
        if (below(8) === 0) return 'nothing';
        occupy(bench.newChild(reqId));
        if (below(8) === 0) throw new Error('after the launch');
        return 'child';
      }),
    );
    void turn
      .catch((failure: Error) => failure.message)
      .then((ending) => {
        // A turn that was halted answers null, which becomes 'stopped'. The failures appear under
        // their messages.
        endings.add(ending ?? 'stopped');
        waiting.delete(reqId);
        _reqsPrioritarios.delete(root);
        // Has to follow each ending, as the early entry stays taken until its turn gives it up,
        // and later persons would have only the long wait.
        bench.releaseEarlyEntry(root);
      });
  }

  function stop(): void {
    const reqId = pick([...waiting]) ?? 'nobody';
    // Noted before the stop takes effect, so that a launch it sets off is already judged as one
    // too many.
    halted.add(reqId);
    bench.stop(raizDe(reqId));
  }

  function endAll(): void {
    for (const reqId of waiting) halted.add(reqId);
    killRegisteredRuns();
  }

  function endChild(): void {
    const name = pick([...children.keys()]);
    const child = children.get(name);
    children.delete(name);
    bench.existing.delete(child?.pid ?? 0);
    if (below(3) === 0) bench.sueltaHuecoCli(child?.pid);
    // Nobody listens for 'vanished', so only the queue's own sweep can free that slot. An 'error'
    // without a listener would throw in the emitter and fail the test.
    child?.emit(pick(['exit', 'close', 'error', 'vanished']));
  }

  const steps = [
    ...[ask, ask, ask, ask, endChild, endChild, endChild, stop],
    () => (below(12) === 0 ? endAll() : undefined),
    () => (below(3) === 0 ? barriers.push(raiseBarrier(pick(houses))) : barriers.shift()?.release()),
    () => bench.setLevel(pick([1, 1, 2, 4]), { tell: below(2) === 0 }),
  ];
  // Repeated entries in `steps` make asking and ending children the most frequent.
  for (let step = 0; step < 1_000; step++) {
    pick(steps)();
    // A few turns of the promise queue, so that steps also fall between the stages of an admission.
    for (let hops = below(6); hops > 0; hops--) await null;
    if (below(4) === 0) await clock.advance(pick([0, 0, 2_500, 20_000]));
  }

  for (const barrier of barriers) barrier.release();
  // Winds down at the level with room for one, so that the remaining waiters must pass through in
  // turn. The number of rounds is bounded: a waiter that hangs fails the checks below instead of
  // looping forever.
  bench.setLevel(2);
  for (let round = 0; round < 500 && waiting.size + children.size > 0; round++) {
    while (children.size > 0) endChild();
    await clock.advance(MINUTE);
  }
  // Children that vanished silently still count as live until the next sweep, so the counts are
  // read only after another minute.
  await clock.advance(MINUTE);
  expect([faults, waiting.size, bench.counts(), procRegistry.size, _reqsEnEspera.size]).toEqual([[], 0, IDLE, 0, 0]);
  // Demands that each seed reached all six endings. Without this, a run that never met one of the
  // paths would pass unnoticed.
  expect([...endings].sort()).toEqual(['after the launch', 'child', 'credential', 'launch', 'nothing', 'stopped']);
});
