/*
 * Checks that a stop in a chat reaches, through the connector's socket, all that the chat's agents
 * ordered on the Mac. Each engine works on a world of files, where mac-linaje.json tells which
 * runs and processes belong to which chat and mac-cancela.json holds the stops not yet confirmed.
 * The agents are real `sh` processes, read through /proc, while the engine's time moves only when
 * a test moves its clock. A test notes a run with `macRecuerda`, starts its agent, calls
 * `macCancela`, then polls what the connector was asked or what the files hold. A second engine in
 * the same world plays a restart.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../../test/faults.ts';
import { put } from '../../../../../test/files.ts';
import { held } from '../../../../../test/held.ts';
import { type ConnectorReply, startConnector } from '../../../../../test/mac-connector.ts';
import { isRunning, procFile } from '../../../../../test/processes.ts';
import { createWorld, type World } from '../../../../../test/world.ts';
import { registerRun, removeRun } from '../../../../agents/main/running-turns.ts';
import { DAY, HOUR } from '../../../../base/durations.ts';
import type { Services } from '../../../../base/main/services.ts';
import { DELETED_CARD, STOPPED_BY_USER } from '../../../../chat/endings.ts';
import { createOrders } from './index.ts';

const EARLIER_BOOT = 'ab'.repeat(16);
/**
 * The kernel writes this id with dashes. Without them it has the 32 digits that `isOwner` asks for
 * and that the orders carry.
 */
const BOOT = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim().replaceAll('-', '');

/** An engine on a machine with a connector. Given the world of another, it is the next one there. */
function startEngine({ world = createWorld(), ...changes }: Partial<Services> & { world?: World } = {}) {
  const { clock, services } = testContext({ world, services: changes });
  const { orders: folder, cancelSocket } = services.machine.ownersMac;
  const stored = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));
  const orders = createOrders(services);
  // This folder marks a machine with a connector. The last test leaves it out, and there no stop
  // counts.
  mkdirSync(folder, { recursive: true });
  orders.start();
  return {
    ...orders,
    world,
    clock,
    folder,
    // Both read the file anew at each call. While it does not exist they throw, which a poll takes
    // as a reason to try again.
    lineage: () => stored('mac-linaje.json'),
    outbox: () => stored('mac-cancela.json'),
    connect: (reply: ConnectorReply = () => ({ ok: true })) => startConnector(cancelSocket, reply),
  };
}

/** An agent's process, and how the connector knows it. */
function startAgent(key: string, line = 'exec sleep 600') {
  // Detached, the shell leads a process group of its own, so that the kill of `-pid` below also
  // ends what it has started.
  const proc: ChildProcess = spawn('sh', ['-c', line], { detached: true });
  const pid = proc.pid as number;
  const end = () => {
    removeRun(key);
    // A test may call `end` itself, and it runs again when the test finishes. Without this check
    // the second kill would throw.
    if (isRunning(pid)) process.kill(-pid, 'SIGKILL');
  };
  onTestFinished(end);
  // The name in parentheses may hold spaces, so the split begins after it. What follows starts
  // with field 3, and index 19 is field 22, the start in ticks.
  const start = Number(procFile(pid, 'stat').split(') ')[1]?.split(' ')[19]);
  registerRun(key, { proc, kill: end });
  return { proc, owner: { pid, start }, end };
}

test("the user's stop of a chat reaches all that its agents have ordered on the Mac", async () => {
  const world = createWorld();
  const now = testContext().clock.now();
  const run = { boot: EARLIER_BOOT, pid: 7, start: 9, at: now - HOUR };
  // Five entries give one owner: the first two are the same, 'AB' is no boot id, a start of 0 is
  // refused, and the last is a day old.
  const chat = [run, run, { ...run, boot: 'AB' }, { ...run, start: 0 }, { ...run, pid: 8, at: now - DAY }];
  put(world.folder, {
    'zuv-engine/mac-linaje.json': JSON.stringify({ chat, '#req': { old: { c: 'chat', at: now } } }),
  });
  const engine = startEngine({ world });
  const { questions } = await engine.connect();

  engine.macRecuerda('first', 'chat');
  engine.macRecuerda('second', 'chat');
  engine.macRecuerda('else', 'other');
  const ended = startAgent('first');
  // This agent is gone before the stop, yet its owner is expected in the order: what it began on
  // the Mac may outlast it.
  ended.end();
  startAgent('else');
  // Nobody noted 'second_g' with `macRecuerda`. It counts because its key is that of 'second' with
  // a suffix.
  const [live, part] = [startAgent('second'), startAgent('second_g')];
  engine.macCancela(engine.macDuenos('second'), 'second');
  await expect.poll(() => questions).toHaveLength(2);
  // One order carries one boot, hence two of them. The agent of 'else' belongs to another chat and
  // is in neither.
  expect(questions).toEqual([
    { op: 'cancelaDuenos', boot: BOOT, duenos: [live, part, ended].map(({ owner }) => owner) },
    { op: 'cancelaDuenos', boot: EARLIER_BOOT, duenos: [{ pid: 7, start: 9 }] },
  ]);
  await expect.poll(engine.outbox).toEqual([]);
  expect(Object.keys(engine.lineage()['#req'])).toEqual(['old', 'first', 'second', 'else']);

  // The web server may tell a stop only after a restart.
  startEngine({ world }).macCancela([], 'old');
  // No owners are handed over here, only the run 'old'. The file leads from it to its chat and so
  // to both boots again: 2 + 2 = 4.
  await expect.poll(() => questions).toHaveLength(4);
});

test('behind a launcher, however slow, the program that it starts is known, and nothing else', async () => {
  const engine = startEngine();
  const { questions } = await engine.connect();
  engine.macRecuerda('r', 'chat');
  // The first line of input starts a tool that reads /dev/null, the second a program that shares
  // the shell's input. The `:` at the end keeps the shell from replacing itself with that program,
  // which has to be its child.
  const { proc, owner, end } = startAgent('r', 'read tool; sleep 600 < /dev/null & read go; sleep 600; :');
  const children = () => procFile(owner.pid, `task/${owner.pid}/children`).trim().split(' ');
  const inputs = () => children().map((pid) => readlinkSync(`/proc/${pid}/fd/0`));
  proc.stdin?.write('\n');
  await expect.poll(inputs).toEqual(['/dev/null']);
  // For these five seconds the tool is the only child, and it must not be taken for the program.
  await engine.clock.advance(5_000);
  proc.stdin?.write('\n');
  await expect.poll(inputs).toEqual(['/dev/null', readlinkSync(`/proc/${owner.pid}/fd/0`)]);
  const program = Number(children()[1]);
  await engine.clock.advance(15_000);
  // Launcher and program are ended before the stop, so both owners must have been noted while they
  // ran.
  end();
  engine.macCancela([], 'r');
  await expect.poll(() => questions).toHaveLength(1);
  expect(questions[0]?.duenos).toEqual([owner, { pid: program, start: expect.any(Number) }]);
});

test('a stop is sent again until the connector confirms it, also after a restart', async () => {
  const engine = startEngine();
  engine.macRecuerda('r', 'chat');
  startAgent('r');
  engine.macCancela([], 'r');
  await expect.poll(engine.outbox).toHaveLength(1);

  // None of these is an `ok` that is exactly true, so the cancellation has to stay in the file
  // each time.
  for (const answer of [undefined, { ok: 'true' }, 'not JSON\n', '']) {
    const connector = await engine.connect(() => answer);
    // Any ten seconds hold exactly one round of resending, whatever the clock showed before.
    await engine.clock.advance(10_000);
    await expect.poll(() => connector.questions).toHaveLength(1);
    await engine.clock.advance(9_999);
    await connector.stop();
    expect(engine.outbox()).toHaveLength(1);
  }

  const next = startEngine({ world: engine.world });
  const { questions } = await next.connect();
  // One round falls within 15 seconds, at the tenth. Its answer confirms the stop, and the hour
  // below, with room for 360 rounds, brings no more.
  await next.clock.advance(15_000);
  await expect.poll(next.outbox).toEqual([]);
  expect(questions).toHaveLength(1);
  await next.clock.advance(HOUR);
  expect(questions).toHaveLength(1);
});

test('a stop that nobody takes for a day is given up', async () => {
  const engine = startEngine();
  engine.macCancela([{ boot: BOOT, pid: 7, start: 9 }], 'r');
  await expect.poll(engine.outbox).toHaveLength(1);
  engine.clock.setNow(engine.clock.now() + DAY);
  // The round that comes now finds the stop a day old, drops it and writes the empty list.
  await engine.clock.advance(10_000);
  await expect.poll(engine.outbox).toEqual([]);
});

test('an order names 200 processes at most', async () => {
  const engine = startEngine();
  const { questions } = await engine.connect();
  const owners = Array.from({ length: 450 }, (_, index) => ({ boot: BOOT, pid: index + 1, start: 9 }));
  // Each owner is given twice, 900 in all. The 450 that remain are cut at 200 and 400.
  engine.macCancela([...owners, ...owners], 'r');
  await expect.poll(() => questions.map(({ duenos }) => (duenos as unknown[]).length)).toEqual([200, 200, 50]);
});

test('however many runs begin, their notes make one write at a time', async () => {
  const disk = held<void>();
  const writes: string[] = [];
  const fs = watchedFs((operation) => {
    if (operation.name !== 'writeFile') return;
    writes.push(operation.path);
    // The write stays open until `disk.end()`, while other operations go on.
    operation.until = disk.promise;
  });
  const engine = startEngine({ fs });
  await expect.poll(() => writes).toHaveLength(1);
  for (let index = 0; index < 50; index++) engine.macRecuerda(`r${index}`, 'chat');
  await engine.clock.advance(0);
  expect(writes).toHaveLength(1);
  disk.end();
  // The first write, made at the start, holds no '#req' yet. All 50 runs come with the second.
  await expect.poll(() => Object.keys(engine.lineage()['#req'] ?? {})).toHaveLength(50);
  expect(writes).toHaveLength(2);
});

test('what cannot be stored is told, and a stop is sent all the same', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => told.mockRestore());
  const fs = watchedFs(({ name }) => {
    if (name === 'writeFile') throw systemError('ENOSPC');
  });
  const engine = startEngine({ fs });
  const message = expect.stringContaining('ENOSPC');
  const ofRuns = ['[motor] no se pudo apuntar qué agentes trabajan en el Mac:', message];
  // Waiting for this message first fixes the order of the two.
  await expect.poll(() => told.mock.calls).toEqual([ofRuns]);
  engine.macRecuerda('r', 'chat');
  engine.macCancela([{ boot: BOOT, pid: 7, start: 9 }], 'r');
  const ofStop = ['[motor] no se pudo guardar una parada para el Mac:', message];
  await expect.poll(() => told.mock.calls).toEqual([ofRuns, ofStop]);
  const { questions } = await engine.connect();
  // The first attempt found no connector. This round sends the stop from memory, since no file
  // could be written.
  await engine.clock.advance(10_000);
  await expect.poll(() => questions).toHaveLength(1);
});

test('only a stop of the user ends work on the Mac, and none on a computer without a connector', async () => {
  const engine = startEngine();
  const own = [STOPPED_BY_USER, DELETED_CARD, 'you stopped it', 'se eliminó el chat'];
  expect(own.map(engine.isOwnersStop)).not.toContain(false);
  expect(['se borró su espacio de trabajo', 'detenido desde la app', ''].map(engine.isOwnersStop)).not.toContain(true);
  await expect.poll(engine.lineage).toEqual({});

  const { services } = testContext();
  const orders = createOrders(services);
  orders.start();
  orders.macRecuerda('r', 'chat');
  startAgent('r');
  expect(orders.isOwnersStop(STOPPED_BY_USER)).toBe(false);
  // Neither the start nor a noted run may create the folder, as it would then pass for a
  // connector's.
  expect(existsSync(services.machine.ownersMac.orders)).toBe(false);
});
