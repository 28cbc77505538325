/*
 * Drives the durable map, the ledger of executions and the gate together over files in a folder of
 * their own, with a disk that can be told to refuse. Opening the same folder again plays a
 * restart: what the second map reads is what the first has really left on disk. A second ledger
 * over it gets a new boot id, so that what the first one left open waits for the user. The clock
 * is manual and shared, which makes the times in the ledger predictable.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { createWorld } from '../../../../test/world.ts';
import { MiB } from '../../../base/sizes.ts';
import { type DurableMap, openDurableMap } from './durable-map.ts';
import { createExecutions } from './executions.ts';
import { createGate } from './gate.ts';

const clock = manualClock();

/**
 * Each open() reads the same folder anew. While disk.refused names an operation of the file
 * system, that one throws ENOSPC.
 */
function setUp() {
  const folder = join(createWorld().profile, 'web');
  const disk = { refused: '' };
  const watched = watchedFs(({ name }) => {
    if (name === disk.refused) throw systemError('ENOSPC');
  });
  const open = () => openDurableMap({ fs: watched, clock, platform: process.platform }, folder);
  return { folder, disk, open, file: join(folder, 'durable-state.json'), log: join(folder, 'durable-state.log') };
}

describe('the page state', () => {
  test('takes any text, tells what it holds in the one form that others read, and grows with what changes', async () => {
    const { open, file, log } = setUp();
    const map = open();
    const odd: [string, string][] = [
      ['', 'empty'],
      ['__proto__', 'own\0\n"\\'],
      ['toString', 'ñ\ud83d'],
      ['large', 'x'.repeat(2 * MiB)],
    ];
    // The 2 MiB text takes the log past its limit, so the map is folded into its file before
    // "gone" comes. Both changes of "gone" then stay in the log, and the file below holds exactly
    // the odd entries.
    for (const change of odd) await map.change(change);
    await map.change(['gone', 'x']);
    await map.change(['gone']);
    expect(open().entries()).toEqual(odd);
    const { format, state } = JSON.parse(fs.readFileSync(file, 'utf8'));
    expect([format, Object.entries(state)]).toEqual([1, odd]);

    const last = open();
    const before = fs.statSync(file, { bigint: true });
    // The value is the same as before, so nothing is written. Were it logged, the log would hold 2
    // MiB and not the few bytes of "gone" and "small".
    await last.change(['large', 'x'.repeat(2 * MiB)]);
    await last.change(['small', 'y']);
    expect(fs.statSync(file, { bigint: true })).toEqual(before);
    expect(fs.statSync(log).size).toBeLessThan(100);
  });

  test('a full disk refuses the change alone, and nothing of it is there afterwards', async () => {
    const { open, disk } = setUp();
    const map = open();
    await map.change(['a', 'old']);
    for (const refused of ['open', 'write']) {
      disk.refused = refused;
      await expect(map.change(['a', 'new'])).rejects.toThrow('ENOSPC');
      disk.refused = '';
      // The map in memory and a fresh read of the folder must agree: a change is applied only
      // after its line is in the log.
      expect([map.get('a'), open().get('a')]).toEqual(['old', 'old']);
    }
    // The refused value still counts as news, because it never reached the map.
    await map.change(['a', 'new']);
    expect(open().get('a')).toBe('new');
  });

  test('what is damaged stands aside once, and the rest goes on', async () => {
    const { open, folder, file, log } = setUp();
    const damaged = () => fs.readdirSync(folder).filter((name) => name.includes('.damaged-'));
    const map = open();
    // The first change is folded into the file, the second stays in the log. Cutting the file
    // therefore loses "a" alone, and of the log only the broken line of "c" is lost.
    for (const key of ['a', 'b']) await map.change([key, '1']);
    fs.writeFileSync(file, '{"format":1,"sta');
    fs.appendFileSync(log, '["c",\n["d","1"]\n');
    const rest = ['b', 'd'].map((key) => [key, '1']);
    // The first open moves the broken file away, so the second finds none. It still reports
    // damage, because the log stays in place until a fold.
    for (const each of [open(), open()]) expect([each.isDamaged, each.entries()]).toEqual([true, rest]);
    const next = open();
    // The first change writes a new file and sets the damaged log aside; the second goes into a
    // fresh log.
    for (const value of ['2', '3']) await next.change(['e', value]);
    expect([open().isDamaged, open().entries()]).toEqual([false, [...rest, ['e', '3']]]);
    expect(damaged().map((name) => name.replace(/\d+$/, ''))).toEqual([
      'durable-state.json.damaged-',
      'durable-state.log.damaged-',
    ]);
  });

  test('what a later version has written stops the start and stays as it is', () => {
    const { open, file } = setUp();
    // Makes the folder, so that the file below has a place.
    open();
    fs.writeFileSync(file, '{"format":2,"state":[]}');
    expect(open).toThrow('Unknown storage checkpoint');
    expect(fs.readFileSync(file, 'utf8')).toBe('{"format":2,"state":[]}');
  });

  test('a folder that is swapped for another is not written to', async () => {
    const { open, folder } = setUp();
    const map = open();
    // The second change waits behind the fold that the first one queued, so no fold is still at
    // work when the folder is swapped.
    for (const value of ['first', 'old']) await map.change(['a', value]);
    fs.renameSync(folder, `${folder}-old`);
    fs.mkdirSync(folder, { mode: 0o700 });
    // The old folder lives on under its new name, so the new one has another inode and the check
    // of the place fails before the log is touched.
    await expect(map.change(['a', 'new'])).rejects.toThrow('Storage directory changed');
    expect([map.get('a'), fs.readdirSync(folder)]).toEqual(['old', []]);
  });
});

describe('the tasks of agents', () => {
  const answers = { nothing: { safeToReplay: true, actions: [] }, work: { ok: true, actions: ['ran npm publish'] } };

  // Plays one start of the server: the ledger draws a new boot id, and the gate wraps a handler
  // whose calls can be counted.
  function start(store: DurableMap, answer: () => unknown = () => answers.work) {
    const executions = createExecutions(clock, store);
    const restarting = { now: false };
    const handler = vi.fn(async () => answer());
    const gate = createGate(executions, () => restarting.now);
    const run = gate('chat:send', handler as never) as unknown as (request: object) => Promise<object>;
    return { executions, restarting, handler, run };
  }

  test('one that did nothing is forgotten, another stays until its outcome is on disk', async () => {
    const { open } = setUp();
    const { run, executions } = start(
      open(),
      vi.fn().mockReturnValueOnce(answers.nothing).mockReturnValue(answers.work),
    );
    expect(await run({ reqId: 'a' })).toEqual(answers.nothing);
    expect(await run({ reqId: 'b', convId: 'c', tasks: ['t'] })).toEqual({ ...answers.work, webExecutionId: 'b' });
    await expect(run({ reqId: 'b' })).rejects.toThrow('Duplicate execution request');
    // The same entry is no obstacle in the boot that began it, but waits for the user in the next
    // one.
    expect([executions.blocked(), createExecutions(clock, open()).pending()]).toEqual([
      false,
      [{ reqId: 'b', convId: 'c', owners: ['t'], at: clock.now() }],
    ]);
    await executions.complete('b');
    // Completing twice is harmless, as an entry that is gone is simply passed over.
    await executions.complete('b');
    expect(createExecutions(clock, open()).blocked()).toBe(false);
  });

  test('after a crash nothing runs until the user has let all of them go on', async () => {
    const { open } = setUp();
    const store = open();
    const before = start(store, () => {
      throw new Error('no answer');
    });
    // A run that throws has returned, but nobody knows what it did, so both entries stay open.
    for (const reqId of ['a', 'b']) await expect(before.run({ reqId })).rejects.toThrow('no answer');
    const { run, handler, executions } = start(open());
    await expect(run({ reqId: 'c' })).rejects.toThrow('Prior execution pending review');
    expect(handler).not.toHaveBeenCalled();
    // One is missing, one is named twice, one is a stranger, and one is too many. The second and
    // third have the right length, so counting alone would let them pass.
    for (const ids of [['a'], ['a', 'a'], ['a', 'c'], ['a', 'b', 'c']]) {
      await expect(executions.authorizeRetry(ids)).rejects.toThrow('Stale or incomplete');
    }
    await executions.authorizeRetry(['b', 'a']);
    expect(await run({ reqId: 'c' })).toMatchObject({ webExecutionId: 'c' });
  });

  test('what cannot be noted does not run, and the next does once there is room', async () => {
    const { open, disk } = setUp();
    const { run, handler, executions } = start(open());
    disk.refused = 'write';
    await expect(run({ reqId: 'a' })).rejects.toThrow('Libera espacio');
    expect(handler).not.toHaveBeenCalled();
    disk.refused = '';
    // The same id is free again, because the refused begin has left no entry.
    await run({ reqId: 'a' });
    disk.refused = 'write';
    await expect(executions.complete('a')).rejects.toThrow('ENOSPC');
    disk.refused = '';
    // The ledger still knows that "a" is settled, and leaves it out of the list that it writes for
    // "b".
    await run({ reqId: 'b' });
    expect(createExecutions(clock, open()).pending()).toMatchObject([{ reqId: 'b' }]);
  });

  test('an answer reaches the page also when the disk refuses to forget its run', async () => {
    const { open, disk } = setUp();
    const { run } = start(open(), () => {
      // The disk fails only once the handler runs, so begin has succeeded and complete is what
      // gets refused.
      disk.refused = 'write';
      return answers.nothing;
    });
    expect(await run({ reqId: 'a' })).toEqual(answers.nothing);
  });

  test.each([
    ['a damaged file', '["attempts",\n'],
    ['a damaged list', '["attempts","[{}]"]\n'],
  ])('of which %s may have told wait for the user, once', async (_, line) => {
    const { open, log, file } = setUp();
    open();
    fs.writeFileSync(log, line);
    // In the first case the log's line is broken. In the second it is sound, but {} is no
    // execution. Either way one entry named "unreadable" is saved in the background.
    createExecutions(clock, open());
    // The save ends with a fold, so a file without a log shows that it is through.
    await expect.poll(() => [fs.existsSync(file), fs.existsSync(log)]).toEqual([true, false]);
    const executions = createExecutions(clock, open());
    expect(executions.pending()).toHaveLength(1);
    await executions.authorizeRetry(executions.pending().map(({ reqId }) => reqId));
    expect(createExecutions(clock, open()).blocked()).toBe(false);
  });
});
