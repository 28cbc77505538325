/*
 * Checks the clean-up of caches and session files on real files whose dates are set back, against
 * a clock that the tests advance. A file system wrapper reports operations, so a test can inject a
 * failure or react in the middle of a deletion. Most passes go through the whole cycle, with its
 * stamp file and its postponement while agents work; one test calls the sweeps directly to reach
 * their shared budget. The removal of the Finder service is tested last.
 */
import { EventEmitter } from 'node:events';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { DAY, HOUR } from '../../../base/durations.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { cicloDeHigiene, desinstalaServicioFinder } from './index.ts';
import { barreRollouts, HIGIENE_TOPE_FICHEROS, sweepEntries } from './sweep.ts';

const YEAR = 365 * DAY;

/**
 * The callback is told of operations on the context's file system and may throw to make one fail.
 * The tests' own calls use the plain module and do not pass through it.
 */
function setUp(see: (operation: FileOperation) => void = () => {}) {
  const context = testContext({ services: { fs: watchedFs(see) } });
  const { profile, clock } = context;
  const agentsBusy = vi.fn(() => false);
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());

  function date(name: string, age: number): void {
    const time = new Date(clock.now() - age);
    // Dates the link itself and not its target, which the test with links relies on.
    fs.lutimesSync(join(profile, name), time, time);
  }

  /** Files of ten bytes, by their ages. */
  function plant(ages: Record<string, number>): void {
    for (const [name, age] of Object.entries(ages)) {
      put(profile, { [name]: '0123456789' });
      date(name, age);
    }
  }
  const left = () => Object.keys(filesIn(profile)).sort();
  const run = () => cicloDeHigiene(context, { agentsBusy });
  return { context, clock, profile, agentsBusy, log, date, plant, left, run };
}

describe('a hygiene pass', () => {
  test('deletes the listed classes past their ages, and nothing else', async () => {
    const { clock, profile, plant, date, left, log, run } = setUp();
    // These lie just inside an age limit, or outside the listed classes however old they are. One
    // is exactly 7 days old, so the limit itself still keeps a file.
    const kept = {
      'grok-home/.grok/zuv-tmp/young': 23 * HOUR,
      'grok-home/.grok/downloads/grok': YEAR,
      'grok-home/.grok/downloads/grok.backup-2': 23 * HOUR,
      'grok-home/.npm/on-the-limit': 7 * DAY,
      'grok-home/Library/Caches/young-folder/old': YEAR,
      'grok-home/Library/Python/package': YEAR,
      'zuv-codex/auth.json': YEAR,
      'zuv-codex/sessions/02/young.jsonl': 29 * DAY,
      'zuv-codex/sessions/03/index.db': YEAR,
    };
    plant({
      ...kept,
      'grok-home/.grok/zuv-tmp/old': 25 * HOUR,
      'grok-home/.grok/downloads/grok.backup-1': 25 * HOUR,
      'grok-home/Library/Caches/old': 8 * DAY,
      'grok-home/.npm/old-folder/deep/young': 0,
      'zuv-codex/cache/old': 8 * DAY,
      'zuv-codex/plugins/cache/old': 8 * DAY,
      'zuv-codex/sessions/01/01/old.jsonl': 31 * DAY,
      'subscriptions-runtime/codex/sessions/old.jsonl': 31 * DAY,
    });
    // Set after planting, because creating files inside gives a folder a new date. The date of the
    // top entry decides: old-folder goes with its brand-new file, and young-folder keeps its
    // year-old one.
    date('grok-home/.npm/old-folder', 8 * DAY);
    date('grok-home/Library/Caches/young-folder', DAY);

    // Eight planted files of ten bytes are past their ages, which makes the 80.
    const stamp = { ultimoCicloAt: clock.now(), disparador: 'SEMANAL', liberado: 80, ficheros: 18 };
    expect(await run()).toEqual(stamp);
    expect(left()).toEqual([...Object.keys(kept), 'higiene.json'].sort());
    expect(filesIn(profile)['higiene.json']).toBe(JSON.stringify(stamp));
    // The emptied folder 01 goes along with its file, but the sessions folder itself stays.
    expect(fs.readdirSync(join(profile, 'zuv-codex/sessions'))).toEqual(['02', '03']);
    expect(fs.readdirSync(join(profile, 'subscriptions-runtime/codex/sessions'))).toEqual([]);
    expect(log.mock.calls).toEqual([['[higiene] 18 elementos, 0 MB liberados']]);
  });

  test('follows no link and deletes none', async () => {
    const { context, profile, plant, date, run } = setUp();
    const outside = join(context.world.home, 'outside');
    // Old files that a sweep would reach if it went through the links below.
    const precious = ['../../outside/.npm/old', '../../outside/old.jsonl', 'precious/old.jsonl'];
    plant(Object.fromEntries([...precious, 'zuv-codex/cache/old/file'].map((name) => [name, YEAR])));
    const links = {
      'grok-home': outside,
      'zuv-codex/plugins/cache': join(profile, 'precious'),
      'zuv-codex/cache/link': outside,
      'zuv-codex/sessions/link': outside,
      'zuv-codex/sessions/link.jsonl': join(outside, 'old.jsonl'),
    };
    // The links need existing parents; that of the cache links was made by planting.
    for (const name of ['plugins', 'sessions']) fs.mkdirSync(join(profile, 'zuv-codex', name));
    for (const [name, target] of Object.entries({ ...links, 'zuv-codex/cache/old/link': outside })) {
      fs.symlinkSync(target, join(profile, name));
      date(name, YEAR);
    }
    // Placing the link inside has renewed the folder's date, so it is set back again.
    date('zuv-codex/cache/old', YEAR);

    // Ten bytes are those of old/file, the one planted file that is not reached through a link.
    expect(await run()).toMatchObject({ liberado: 10 });
    expect([...precious, ...Object.keys(links)].filter((name) => !fs.existsSync(join(profile, name)))).toEqual([]);
  });

  // Numbers are offsets from now. A pass is due once exactly 7 days have gone by, a stamp in the
  // future holds it back, and an unreadable or null stamp counts as none.
  test.each([
    [-6 * DAY, false],
    [-7 * DAY, true],
    [DAY, false],
    ['{"ultimoCicloAt":', true],
    ['null', true],
  ])('after the stamp %s runs: %s', async (stamp, runs) => {
    const { clock, profile, log, run } = setUp();
    const text = typeof stamp === 'string' ? stamp : JSON.stringify({ ultimoCicloAt: clock.now() + stamp });
    put(profile, { 'higiene.json': text });
    expect([(await run()) !== null, filesIn(profile)['higiene.json'] !== text]).toEqual([runs, runs]);
    // With nothing to delete, a pass writes its stamp but logs nothing.
    expect(log).not.toHaveBeenCalled();
  });

  test('waits for as long as agents work', async () => {
    const { clock, plant, left, agentsBusy, run } = setUp();
    plant({ 'zuv-codex/cache/old': YEAR });
    agentsBusy.mockReturnValue(true);
    expect(await run()).toBeNull();
    await clock.advance(3 * waits.hygienePostponed);
    // One question from the first run and one after each of three waits.
    expect([agentsBusy.mock.calls.length, left()]).toEqual([4, ['zuv-codex/cache/old']]);
    agentsBusy.mockReturnValue(false);
    await clock.advance(waits.hygienePostponed);
    // Deleting is real disk work that the test's clock does not drive, hence the polling.
    await expect.poll(left, { timeout: 15_000 }).toEqual(['higiene.json']);
  });

  test('stops for an agent that starts meanwhile, shows it no half cache, and finishes later', async () => {
    let agentSaw: string[] | undefined;
    const { clock, profile, plant, date, left, agentsBusy, run } = setUp(({ name }) => {
      // Lists the parent at the first unlink, as an agent starting at that moment would see it.
      // The cache must already be gone from its name before the first of its files is deleted.
      if (name === 'unlink') agentSaw ??= fs.readdirSync(join(profile, 'grok-home/.npm'));
    });
    // Agents count as busy from that first deletion on.
    agentsBusy.mockImplementation(() => agentSaw !== undefined);
    plant({ 'grok-home/.npm/cache/a': YEAR, 'grok-home/.npm/cache/b': YEAR, 'zuv-codex/cache/old': YEAR });
    date('grok-home/.npm/cache', YEAR);
    expect(await run()).toBeNull();
    expect(agentSaw).not.toContain('cache');
    // The cache that was begun is deleted to its end and the next one is not touched. No stamp is
    // written, as the pass did not finish.
    expect(left()).toEqual(['zuv-codex/cache/old']);
    agentsBusy.mockReturnValue(false);
    await clock.advance(waits.hygienePostponed);
    await expect.poll(left, { timeout: 15_000 }).toEqual(['higiene.json']);
  });

  // The stamp cannot be written either, yet the pass still answers with what it freed, and the
  // locked file is not counted.
  test('goes on past what it cannot delete or write', async () => {
    const { plant, left, run } = setUp(({ name, path }) => {
      if (name === 'writeFile' || (name === 'unlink' && path.endsWith('/locked'))) throw systemError('EIO');
    });
    plant({ 'zuv-codex/cache/locked': YEAR, 'zuv-codex/cache/old': YEAR });
    expect(await run()).toMatchObject({ liberado: 10, ficheros: 1 });
    expect(left()).toEqual(['zuv-codex/cache/locked']);
  });

  test('deletes the folder whose sizing used up the budget, and nothing after it', async () => {
    const { clock, profile, plant, date, left } = setUp();
    plant({ 'cache/a/1': 0, 'cache/a/2': 0, 'cache/a/3': 0, 'cache/b': YEAR, 'sessions/old.jsonl': YEAR });
    date('cache/a', YEAR);
    // Two short of the cap, so sizing the folder a reaches it. The same object goes to both
    // sweeps, which is how the second one finds the budget spent.
    const pass = { fs, agentsBusy: () => false, walked: HIGIENE_TOPE_FICHEROS - 2, interrupted: false };
    // The folder holds 30 bytes, but sizing stopped after one file, and just what was sized is
    // reported.
    expect(await sweepEntries(join(profile, 'cache'), clock.now(), pass)).toBe(10);
    await barreRollouts(join(profile, 'sessions'), clock.now(), pass);
    expect(left()).toEqual(['cache/b', 'sessions/old.jsonl']);
  });
});

test.each([
  ['darwin', 'Copiar ruta (Telvano).workflow', true],
  ['darwin', 'Copiar ruta (ZUV).workflow', true],
  ['darwin', 'Copiar ruta.workflow', false],
  ['linux', 'Copiar ruta (ZUV).workflow', false],
] as const)('on %s the Finder service "%s" is removed: %s', async (platform, name, removed) => {
  // Has the two things that the code uses of a child process: events and unref.
  const child = Object.assign(new EventEmitter(), { unref() {} });
  const spawn = vi.fn((_program: string, _args: string[]) => child);
  const context = testContext({ services: { platform, spawn: spawn as unknown as Services['spawn'] } });
  const services = join(context.world.home, 'Library/Services');
  put(services, { [`${name}/Contents/Info.plist`]: '' });
  await desinstalaServicioFinder(context);
  expect(fs.readdirSync(services)).toEqual(removed ? [] : [name]);
  const started = spawn.mock.calls.map(([program, args]) => [program, ...args]);
  expect(started).toEqual(removed ? [['/System/Library/CoreServices/pbs', '-flush']] : []);
  // An emitter throws an error that nobody listens for, so this line fails the test if the
  // listener is missing.
  if (removed) child.emit('error', systemError('ENOENT'));
});
