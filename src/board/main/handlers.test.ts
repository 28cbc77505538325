/*
 * Drives the channels of a started board and checks both their answers and the files left in the
 * data folder. A restart is played by starting a second board on the first one's world, so what it
 * answers must come from the disk. Faults come from a watched file system whose callback sees the
 * operations and throws to make one fail. Time passes only when a test advances the clock, which
 * makes repairs and retries land on exact moments. Tests that need a missing, foreign or broken
 * root set the shared `dataRoot` after the start.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { boardWith, replaceBoard, startBoard } from '../../../test/trash.ts';
import { MINUTE } from '../../base/durations.ts';
import { dataRoot, zuvPaths } from '../../workspaces/main/index.ts';
import type { LayoutDocument } from '../../workspaces/records.ts';

const LAYOUT = { keys: { workspaces: '[{"id":"w1"}]' } };
const BOARD = { value: JSON.stringify(boardWith({ cards: ['k1'] })) };

/**
 * Each row holds a save channel, the main file of its document and a valid request. Board and
 * layout owe the page the same guarantees, so the tests that use the rows run the same steps on
 * both.
 */
const SAVES = [
  ['kb:save', 'kanban.json', BOARD],
  ['ui:save', 'ui-keys.json', LAYOUT],
] as const;

const startWatched = (see: (operation: FileOperation) => void) => startBoard({ services: { fs: watchedFs(see) } });

test('without a data root every channel says so and no file is touched', async () => {
  const touched: string[] = [];
  const { call, invoke, clock, service } = startWatched(({ path }) => void touched.push(path));
  dataRoot.zuvRootPath = null;
  // Starting the board may touch files by itself, so the record is emptied to hold just what
  // happens without a root.
  touched.length = 0;
  const answers = [
    ...['kb:load-sync', 'kb:save-sync', 'ui:load-sync', 'ui:save-sync', 'kb:recuerdo-save'].map((name) => call(name)),
    await invoke('kb:save', BOARD),
    await invoke('ui:save', LAYOUT),
  ];
  // `kb:save-sync` was sent without a request and still answers pending, where the next test gets
  // `invalid` for the same call. The missing root is therefore noticed before the request is
  // judged.
  for (const answer of answers) expect(await answer).toEqual({ ok: false, pending: true });
  expect(await call('kb:recuerdo-load')).toBeNull();
  expect(await invoke('kb:purge')).toEqual({ ids: [], pending: true });
  expect(await service.purgeFilter.current()).toBeUndefined();
  // Gives the timers set at the start time to come due. One that went to the disk without a root
  // would show up in `touched`.
  await clock.advance(5 * MINUTE);
  expect(touched).toEqual([]);
});

test('what the page saved comes back at the next start, under the moved root', async () => {
  const first = startBoard();
  const photo = { at: first.clock.now(), json: BOARD.value };
  // `saveBoard` turns the missing request into an empty one, which the store refuses. The refusal
  // uses up no generation: the save after it gets 1.
  expect(await first.call('kb:save-sync')).toEqual({ ok: false, error: 'invalid' });
  expect(await first.call('kb:save-sync', BOARD)).toMatchObject({ ok: true, gen: 1 });
  const workspaces = '[{"id":"w1","folder":"/old/shop"}]';
  expect(await first.call('ui:save-sync', { keys: { workspaces } })).toMatchObject({ ok: true, gen: 1 });
  expect(await first.call('kb:recuerdo-save', photo)).toEqual({ ok: true });

  const { call, service } = startBoard({ world: first.world });
  expect(await service.rebasa('/old', '/new')).toEqual({ ok: true });
  expect(await call('kb:load-sync')).toMatchObject({ ok: true, value: boardWith({ cards: ['k1'] }) });
  expect(await call('ui:load-sync')).toMatchObject({
    value: { keys: { workspaces: workspaces.replace('/old', '/new') } },
  });
  // The newest photo is answered at the top level and again in `fotos`, which here holds just that
  // one.
  expect(await call('kb:recuerdo-load')).toEqual({ ...photo, fotos: [photo] });
});

test('while the root is away nothing is saved or made there, and what comes later is merged with what is there', async () => {
  const { call, invoke, world, service } = startBoard();
  // The id in the folder and the one in memory agree, which marks this folder as the known root.
  // The empty folder made below at the same path has no such file, so its path alone does not make
  // it pass for the root.
  writeFileSync(join(zuvPaths(world.root).data, 'root-id'), 'own');
  dataRoot.rootId = 'own';
  expect(await call('kb:save-sync', BOARD)).toMatchObject({ ok: true, gen: 1 });
  const drive = `${world.root} elsewhere`;
  renameSync(world.root, drive);
  mkdirSync(world.root);
  for (const [channel, , request] of SAVES)
    expect(await invoke(channel, request)).toEqual({ ok: false, pending: true });
  expect([await call('kb:load-sync'), service.unlist('/x')]).toEqual([{ ok: false, pending: true }, undefined]);
  expect(readdirSync(world.root)).toEqual([]);

  rmdirSync(world.root);
  renameSync(drive, world.root);
  replaceBoard(world, 2, { cards: ['theirs'] });
  // The request builds on generation 1 while the file now holds 2 from another writer, so the
  // answer is a conflict that names the outside generation.
  expect(await call('kb:save-sync', { ...BOARD, baseGen: 1 })).toMatchObject({ conflict: true, externo: true, gen: 2 });
  expect(await invoke('ui:save', LAYOUT)).toMatchObject({ ok: true });
});

test('copied documents become others, so that no page takes them for those that it knows', async () => {
  const first = startBoard();
  await first.call('kb:save-sync', BOARD);
  await first.call('ui:save-sync', LAYOUT);
  async function identities({ call }: typeof first) {
    const loaded = await Promise.all(['kb:load-sync', 'ui:load-sync'].map((channel) => call(channel)));
    return (loaded as { value: { docId: string } }[]).map(({ value }) => value.docId);
  }
  const before = await identities(first);
  const copy = startBoard({ world: first.world });
  expect(await copy.service.rebasa('/old', '/new', true)).toEqual({ ok: true });
  const after = await identities(startBoard({ world: first.world }));
  // Two ids before and two after. A document that kept its id through the copy would bring the set
  // down to 3.
  expect(new Set([...before, ...after]).size).toBe(4);
});

test('the workspace on a deleted folder leaves the layout for good', async () => {
  const { call, service } = startBoard();
  const workspaces = JSON.stringify(['a', 'b'].map((id) => ({ id, name: id, folder: `/d/${id}`, panels: [] })));
  await call('ui:save-sync', { keys: { workspaces } });
  // The second call finds nothing left to remove and answers an empty list, which differs from the
  // undefined of a failure.
  expect([service.unlist('/d/a'), service.unlist('/d/a')]).toEqual([['a'], []]);
  const { gen, value } = (await call('ui:load-sync')) as { gen: number; value: LayoutDocument };
  // The save made generation 1 and the first `unlist` made 2. The second one changed nothing and
  // so wrote nothing.
  expect([gen, JSON.parse(value.keys.workspaces)]).toMatchObject([2, [{ id: 'b' }]]);
  expect(value.keys.wsBorrados).toMatch(/^{"a":\d+}$/);
});

test('a load that throws is read-only, never a missing board', async () => {
  const { call } = startBoard();
  // A number is not a missing root, so the answers below are not pending. Node's path functions
  // throw on it, and `ask` turns the throw into a read-only answer for loads and a plain error for
  // saves.
  dataRoot.zuvRootPath = 7 as never;
  expect(await call('kb:load-sync')).toEqual({ ok: false, readOnly: true, why: expect.any(String) });
  expect(await call('ui:load-sync')).toEqual({ ok: false, readOnly: true, why: expect.any(String) });
  expect(await call('kb:save-sync', BOARD)).toEqual({ ok: false, error: expect.any(String) });
  expect(await call('kb:recuerdo-load')).toBeNull();
});

test.each(SAVES)(
  '%s: a save that published only the backup is repaired a second later',
  async (channel, name, request) => {
    let refuses = true;
    const { invoke, clock, world } = startWatched(({ to }) => {
      // Refuses whatever would put the main file in place. The backup's name ends in `.bak`, so it
      // does not match and gets published.
      if (refuses && to?.endsWith(name)) throw systemError('EIO');
    });
    const file = join(zuvPaths(world.root).data, name);
    expect(await invoke(channel, request)).toMatchObject({ ok: true, partial: true });
    refuses = false;
    expect(existsSync(file)).toBe(false);
    // The partial answer made `complete` plan another load of the same document, and that load
    // writes the main file again from the backup.
    await clock.advance(1000);
    expect(readFileSync(file, 'utf8')).toBe(readFileSync(`${file}.bak`, 'utf8'));
  },
);

test.each(SAVES)(
  '%s: a failed folder flush is tried 24 times, and holds a restart back',
  async (channel, _, request) => {
    // A set of moments, so several flushes at the same moment count as one try.
    const tried = new Set<number>();
    let refuses = true;
    const board = startWatched(({ name, path }) => {
      // Lets the flushes of the files themselves through and fails just the one of the folder.
      if (name !== 'fsync' || !path.endsWith('.zuv')) return;
      tried.add(board.clock.monotonic());
      if (refuses) throw systemError('EIO');
    });
    const { invoke, clock, service } = board;
    expect(await invoke(channel, request)).toMatchObject({ ok: true, dirsync: false });
    // A second save while tries are already planned must not start a series of its own, which
    // would show as extra moments or a longer run.
    await invoke(channel, { ...request, baseGen: 1 });
    await clock.advance(10 * MINUTE);
    // Moment 0 is the saves' own flush, then come 24 retries 5000 ms apart, the last at 120000.
    // Ten minutes leave room for far more, so they end by their count.
    expect([...tried]).toEqual(Array.from({ length: 25 }, (_, at) => at * 5000));
    expect(await service._kbDirAlDia()).toBe(false);

    // A new save starts the tries afresh after they ran out. Its own flush still fails at ten
    // minutes, and the first retry, 5 seconds later, succeeds and ends the series.
    await invoke(channel, { ...request, baseGen: 2 });
    refuses = false;
    tried.clear();
    await clock.advance(MINUTE);
    expect([...tried]).toEqual([10 * MINUTE + 5000]);
    // Flushes are refused again, yet the answer is true: the earlier success settles the debt and
    // no new flush is needed.
    refuses = true;
    expect(await service._kbDirAlDia()).toBe(true);
  },
);
