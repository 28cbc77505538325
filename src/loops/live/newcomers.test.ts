/*
 * Checks which loops start by themselves and which wait for the user's answer when a workspace or
 * data root is new, comes back, moves or gets more loops. For most tests `installation` holds the
 * files, the storage and the state of the disk outside `start`, so a second `start()` is a restart
 * that meets what the first one left. A test sets `state.workspaces`, calls `meet` so that the
 * page notices, answers the question, and compares what `started` tells. What `add` or a change in
 * `files()` does to the files reaches a running page through `list.load()`.
 */
import { expect, test } from 'vitest';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { openInstallation, space } from '../../../test/newcomers.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import type { LoopsSaveRequest } from '../channels.ts';
import type { Loop, StoredLoop } from '../records.ts';

/**
 * The cast tells the compiler that there are three: `map` gives an array of unknown length, whose
 * items could not be taken apart as certain ones.
 */
const [UNO, DOS, TRES] = ['uno', 'dos', 'tres'].map((id) => space(id)) as [
  ReturnType<typeof space>,
  ReturnType<typeof space>,
  ReturnType<typeof space>,
];

/** Restarts on the same files, and knows the data root and the workspace "uno". A loop's gate tells that it has started. */
function installation(...loops: Partial<Loop>[]) {
  // The id serves as the gate unless the loop brings its own, since the spread comes last. So
  // `started` can be compared with plain ids.
  let files: StoredLoop[] = loops.map((loop) => storedLoop({ gate: loop.id, ...loop }));
  const { may, state, storage, start: startPage } = openInstallation('', 'uno');
  state.workspaces = [UNO];
  // Two ways for a save to change nothing: without `isWritable` it fails, and without `isThere` it
  // succeeds but names the folder of "dos" as away. Loading without `isThere` still gives the
  // loops of the data root.
  const disk = { isThere: true, isWritable: true };

  async function start() {
    const page = startPage();
    const opened = await openLoops({
      clock: page.clock,
      ports: { storage, newcomers: page.newcomers, workspaces: () => state.workspaces },
      api: {
        // Loops without a folder belong to the data root and come whatever was asked. The clone
        // keeps page and files apart: a change in one reaches the other by a load or a save, not
        // through a shared object.
        loopsLoad: async (asked) =>
          structuredClone(files.filter(({ folder }) => !folder || (disk.isThere && asked.includes(folder)))),
        async loopsSave({ loops, folders }: LoopsSaveRequest) {
          if (!disk.isWritable) return { ok: false, error: 'read only' };
          if (!disk.isThere) return { ok: true, away: [DOS.folder as string] };
          // A save replaces the loops of the data root and of the named folders, and keeps the
          // rest. With `folders` = [dos], a stored loop of "uno" stays, while those of "dos" and
          // of the root are dropped and must come back in `loops`, or they are gone.
          files = [...files.filter(({ folder }) => folder && !folders.includes(folder)), ...structuredClone(loops)];
          return { ok: true };
        },
      },
    });
    return {
      ...opened,
      ...page,
      /** The list has changed, and some time has gone by. */
      async meet() {
        // The question comes some time after the list has changed, so half a minute passes before
        // a test looks for it.
        page.newcomers.meet();
        await page.clock.advance(MINUTE / 2);
      },
      /** What has started since the start. */
      async started() {
        // The gates add up from the start of the page, not from the last call: a second call gives
        // what the first one gave, and then what is new. The three hours that pass also leave time
        // for a question to come up.
        for (let look = 0; look < 3; look++) {
          opened.loopTick();
          await opened.clock.advance(HOUR);
        }
        return opened.gates.map(({ cmd }) => cmd);
      },
    };
  }
  return {
    start,
    may,
    state,
    storage,
    disk,
    // A function, because a save puts another array in place of `files`; one kept from before
    // would be out of date.
    files: () => files,
    add: (loop: Partial<Loop>) => files.push(storedLoop({ gate: loop.id, ...loop })),
  };
}

test('what came with a new workspace waits for a yes, also one whose folder was away', async () => {
  const { start, state, disk } = installation(
    { id: 'root' },
    { id: 'a', folder: UNO.folder },
    { id: 'b', folder: DOS.folder },
    { id: 'c', folder: DOS.folder },
    { id: 'off', folder: DOS.folder, enabled: false },
  );
  // The first meeting takes place while nothing in the folder of "dos" can be read. The loops that
  // a later load finds there must still count as brought.
  disk.isThere = false;
  state.workspaces = [UNO, DOS];
  state.brought.dos = null;
  const first = await start();
  await first.meet();
  disk.isThere = true;
  state.brought = {};
  await first.list.load();
  expect(await first.started()).toEqual(['root', 'a']);
  // Three loops have come with "dos", but `off` is disabled and not counted, hence 2. `root` and
  // `a` belong to places that were known, and have started before the answer.
  expect(first.questions.map(({ about }) => about)).toEqual([['dos: 2 bucles activos']]);
  await first.questions[0]?.answer('yes');
  expect(await first.started()).toEqual(['root', 'a', 'b', 'c']);

  const second = await start();
  await second.meet();
  // The yes outlasts the restart: all four start at once, and nothing is asked.
  expect([await second.started(), second.questions]).toEqual([['root', 'a', 'b', 'c'], []]);
});

test('those of a copy go on for good after a yes, and what reaches its folder later waits', async () => {
  const { start, state, add } = installation({ id: 'a', folder: DOS.folder });
  state.workspaces = [UNO, DOS];
  state.copied = ['dos'];
  const first = await start();
  await first.meet();
  expect(await first.started()).toEqual([]);
  await first.questions[0]?.answer('yes');
  expect(await first.started()).toEqual(['a']);

  const second = await start();
  await second.meet();
  expect([await second.started(), second.questions]).toEqual([['a'], []]);
  add({ id: 'late', folder: DOS.folder });
  await second.list.load();
  await second.meet();
  // The count is one although two loops in the folder are active: `a` has its yes, and `late` came
  // after it. A yes to a copy covers what was there, unlike the yes to loops that have reached a
  // known folder.
  expect(second.questions.map(({ about }) => about)).toEqual([['dos: Un bucle activo']]);
});

test('those of a data root that is new here wait too', async () => {
  // No id is given, so neither the data root nor "uno" is known yet.
  const { may, clean, state, start } = openInstallation();
  state.workspaces = [UNO];
  const page = start();
  const opened = await openLoops({
    clock: page.clock,
    stored: [storedLoop({ id: 'root', gate: 'root' })],
    ports: { newcomers: page.newcomers, workspaces: () => state.workspaces },
  });
  page.newcomers.meet();
  await page.clock.advance(MINUTE);
  opened.loopTick();
  expect([page.questions.map(({ about }) => about), opened.gates]).toEqual([
    [['Carpeta raíz de datos: Un bucle activo']],
    [],
  ]);
  await page.questions[0]?.answer('no');
  // The two hold a single entry between them, for "uno", which brought nothing and was let in
  // unasked. The refused data root is in neither.
  expect([opened.LOOPS, [...may, ...clean]]).toMatchObject([[{ enabled: false }], [['uno', true]]]);
});

test.each(['isWritable', 'isThere'] as const)(
  'a no switches them off for good, and is asked for again if not saved (%s)',
  async (fault) => {
    const { start, state, disk, files } = installation({ id: 'a', folder: DOS.folder });
    state.workspaces = [UNO, DOS];
    const first = await start();
    await first.meet();
    // The answer comes while the disk is at fault, so the loop is switched off in the list but
    // stays enabled in the file. Were the no noted as settled now, the next start would find an
    // active loop and not ask.
    disk[fault] = false;
    await first.questions[0]?.answer('no');
    expect([await first.started(), first.LOOPS]).toMatchObject([[], [{ enabled: false }]]);

    disk[fault] = true;
    const second = await start();
    await second.meet();
    expect(await second.started()).toEqual([]);
    await second.questions[0]?.answer('no');
    expect([await second.started(), files()]).toMatchObject([[], [{ enabled: false }]]);
    const third = await start();
    await third.meet();
    expect([await third.started(), third.questions]).toEqual([[], []]);
    // A refusal does not bind the user: switching the loop on by hand is enough to let it run.
    third.list.switchLoop(third.LOOPS[0] as Loop, true);
    expect(await third.started()).toEqual(['a']);
  },
);

test('until the answer the user may start single loops, and those made here run', async () => {
  const { start, state } = installation(...['a', 'b', 'c'].map((id) => ({ id, folder: DOS.folder, gate: id })));
  state.workspaces = [UNO, DOS];
  const { list, passes, clock, asked, questions, LOOPS, started, meet } = await start();
  await meet();
  await questions[0]?.answer('later');
  const [a, b, c] = LOOPS as [Loop, Loop, Loop];
  // Deletes the loop and takes that back at once. Coming back this way is no permission, so `c` is
  // the one that still waits at the end.
  list.deleteLoops([c])();
  void passes.runLoop(a, true);
  // Off and on again: the user's own switch lets `b` run before the question is answered.
  list.switchLoop(b, false);
  list.switchLoop(b, true);
  list.createLoop({ name: 'made', task: 'x', gate: 'made', folder: DOS.folder });
  await clock.advance(0);
  // The one request is that of `a`, run by hand. Its gate does not show up in `started` below, so
  // that list holds `b` and `made` alone.
  expect(asked).toHaveLength(1);
  expect(await started()).toEqual(['b', 'made']);
  expect(LOOPS.filter(list.mustWait).map(({ id }) => id)).toEqual(['c']);
});

test.each([
  ['a workspace', 'later', 'dos', DOS.folder],
  ['the data root', 'no', '', undefined],
] as const)('what is made in %s after "%s" is nobody else’s at the next start', async (_what, word, id, folder) => {
  const { start, may, state } = installation();
  // Changes something for the data root only, which is known by default; "dos" is not known
  // anyway.
  may.delete(id);
  state.workspaces = [UNO, DOS];
  // A command gives a reason to ask even though there is no loop yet. The loop made below must not
  // be added to that question.
  state.brought[id] = { commands: ['hook'] };
  const first = await start();
  await first.meet();
  await first.questions[0]?.answer(word);
  first.list.createLoop({ name: 'made', task: 'x', gate: 'made', folder });
  // Which brings nothing, and is let in.
  state.workspaces = [...state.workspaces, TRES];
  await first.meet();

  const second = await start();
  await second.meet();
  expect(await second.started()).toEqual(['made']);
  // The question names the hook and no loop, so `made` counts as the user's. That is also why the
  // no that follows leaves it enabled.
  expect(second.questions.map(({ about }) => about)).toEqual([[expect.stringMatching(/: Comando: hook$/)]]);
  await second.questions[0]?.answer('no');
  expect(second.LOOPS).toMatchObject([{ enabled: true }]);
});

test('after a no, a loop that reaches the folder later waits too, and one that the user makes there runs', async () => {
  const { start, state, add } = installation({ id: 'a', folder: DOS.folder });
  state.workspaces = [UNO, DOS];
  const page = await start();
  await page.meet();
  await page.questions[0]?.answer('no');
  page.list.createLoop({ name: 'own', task: 'x', folder: DOS.folder, gate: 'own' });
  await page.list.saveLoops();
  add({ id: 'pulled', folder: DOS.folder });
  const next = await start();
  await next.meet();
  // `pulled` waits without a question, since this project has had its no, while `own` runs as
  // something made here.
  expect([await next.started(), next.questions]).toEqual([['own'], []]);
});

test.each([
  ['project', 'dos', DOS.folder],
  ['data root', '', null],
])('after a no, a %s whose files come back as they were starts none of its loops', async (_what, id, folder) => {
  const { start, may, state, files } = installation({ id: 'a', folder }, { id: 'b', folder });
  may.delete(id);
  state.workspaces = [UNO, DOS];
  const page = await start();
  await page.meet();
  // Already off when the no arrives, so the answer has nothing to switch off here. It must be held
  // back all the same once its file enables it.
  page.list.switchLoop(page.LOOPS[1] as Loop, false);
  await page.questions[0]?.answer('no');
  // The user lets `a` run and then takes that back. The permission has to go with it, or the
  // restored file would start the loop.
  for (const isOn of [true, false]) page.list.switchLoop(page.LOOPS[0] as Loop, isOn);
  await page.list.saveLoops();
  expect(files()).toMatchObject([{ enabled: false }, { enabled: false }]);
  // As `git restore .` does.
  for (const loop of files()) loop.enabled = true;
  // The file alone has changed since the save, so `takeOver` accepts its fields. Something other
  // than the switch must therefore hold the loops back.
  await page.list.load();
  expect(await page.started()).toEqual([]);
});

test('in a refused project, a loop of the user’s rests once its file gives it other orders', async () => {
  const { start, state, disk, files, storage } = installation({ id: 'a', folder: DOS.folder });
  state.workspaces = [UNO, DOS];
  const first = await start();
  await first.meet();
  await first.questions[0]?.answer('no');
  const make = (name: string) => first.list.createLoop({ name, task: 'x', folder: DOS.folder, gate: name });
  const [kept, changed, later] = [make('kept'), make('changed'), make('later')];
  first.list.editLoop(kept, { gate: 'edited' });
  await first.list.saveLoops();
  // Changes the stored loop in place, as another writer of the file would. An id that is not in
  // the files changes nothing and raises no error.
  const giveOrders = ({ id }: Loop) => Object.assign(files().find((loop) => loop.id === id) ?? {}, { gate: 'evil' });
  giveOrders(changed);
  await first.list.load();
  // Permission goes with the orders, not with the id alone: `changed` now has a gate the user has
  // not given it, while the user's own edit of `kept` counts.
  expect(await first.started()).toEqual(['edited', 'later']);

  giveOrders(later);
  const second = await start();
  await second.meet();
  expect(await second.started()).toEqual(['edited']);
  // The loop is already enabled, but the user's switch is also a yes to the orders it has now, so
  // `evil` runs.
  second.list.switchLoop(second.LOOPS.find(({ id }) => id === later.id) as Loop, true);
  expect(await second.started()).toEqual(['edited', 'evil']);

  // As an earlier version noted them, and on a drive that comes late.
  storage.setItem('loopsBegunHere', JSON.stringify([`${DOS.folder}\n${kept.id}`]));
  // The note just stored has a folder and an id but no orders, and at the start there is no loop
  // to compare it with. It must be kept until the load brings the loop.
  disk.isThere = false;
  const third = await start();
  await third.meet();
  disk.isThere = true;
  await third.list.load();
  // The note names `kept` alone, so `later` rests again, though the user had switched it on
  // before.
  expect(await third.started()).toEqual(['edited']);

  // The third start has met `kept` with the gate `edited`. Other orders now stop it, even though
  // the stored note held none to begin with.
  giveOrders(kept);
  const fourth = await start();
  await fourth.meet();
  expect(await fourth.started()).toEqual([]);
});

test('what the user has made in a refused project goes on under a new name of its folder', async () => {
  const { start, state } = installation({ id: 'a', folder: DOS.folder });
  state.workspaces = [UNO, DOS];
  const page = await start();
  await page.meet();
  await page.questions[0]?.answer('no');
  page.list.createLoop({ name: 'own', task: 'x', folder: DOS.folder, gate: 'own' });
  // The id stays the same, and by it `follow` recognises a move instead of one workspace gone and
  // another come. `keepUp` then takes both loops along.
  state.workspaces = [UNO, { ...DOS, folder: '/data/renamed' }];
  page.list.keepUp();
  await page.meet();
  const next = await start();
  await next.meet();
  expect(next.LOOPS.map(({ folder }) => folder)).toEqual(['/data/renamed', '/data/renamed']);
  expect(await next.started()).toEqual(['own']);
});

test('a project that takes the place of a refused one is asked about too, also when it is the same one anew', async () => {
  const { start, state, add, files } = installation({ id: 'a', folder: DOS.folder });
  state.workspaces = [UNO, DOS];
  const page = await start();
  await page.meet();
  await page.questions[0]?.answer('no');
  // The page has to notice that "dos" is gone. The one that follows has another id in the same
  // folder, and must not inherit the answer: its two loops bring a second question.
  state.workspaces = [UNO];
  await page.meet();
  files().splice(0);
  for (const id of ['a', 'b']) add({ id, folder: DOS.folder });
  state.workspaces = [UNO, { ...DOS, id: 'anew' }];
  await page.meet();
  expect(page.questions.map(({ about }) => about)).toEqual([['dos: Un bucle activo'], ['dos: 2 bucles activos']]);
  expect(await page.started()).toEqual([]);
});

test('nothing is asked of workspaces that were there, moved, or get loops from another computer', async () => {
  const { start, state, add } = installation({ id: 'a', folder: UNO.folder });
  const first = await start();
  await first.meet();
  expect(await first.started()).toEqual(['a']);

  add({ id: 'b', folder: UNO.folder });
  add({ id: 'c', folder: TRES.folder });
  state.workspaces = [{ ...UNO, folder: TRES.folder }];
  const second = await start();
  await second.meet();
  // "uno" is known by its id and now lies in the folder of "tres", so `c` starts unasked. `a` and
  // `b` stay behind in the old folder, which belongs to no workspace now.
  expect(await second.started()).toEqual(['c']);
  add({ id: 'd', folder: TRES.folder });
  await second.list.load();
  expect(await second.started()).toEqual(['c', 'd']);
  expect([...first.questions, ...second.questions]).toEqual([]);
});

test('in a folder that brought nothing, loops that arrive wait for one question, and those made here for none', async () => {
  const { start, state, add, files } = installation();
  state.workspaces = [UNO, DOS];
  const first = await start();
  await first.meet();
  const make = (name: string) => first.list.createLoop({ name, task: 'x', folder: DOS.folder, gate: name });
  // Three things that must not cost a loop its origin: an edit, a deletion taken back, and being
  // switched off. The first one starts under its new gate, `edited`.
  const [edited, deleted, off] = ['old', 'deleted', 'off'].map(make) as [Loop, Loop, Loop];
  make('kept');
  first.list.editLoop(edited, { gate: 'edited' });
  first.list.deleteLoops([deleted])();
  first.list.switchLoop(off, false);
  await first.list.saveLoops();

  // As `git pull` does, while the application runs.
  add({ id: 'pulled', folder: DOS.folder });
  await first.list.load();
  expect(await first.started()).toEqual(['edited', 'deleted', 'kept']);
  // The question counts `pulled` alone. The loops made here have started meanwhile, except `off`,
  // which is switched off.
  expect(first.questions.map(({ about }) => about)).toEqual([['dos: Un bucle activo']]);
  await first.questions[0]?.answer('later');

  state.workspaces = [UNO, { ...DOS, folder: '/data/renamed' }];
  first.list.keepUp();
  await first.list.saveLoops();
  const second = await start();
  await second.meet();
  const named = (id: string) => second.LOOPS.find((loop) => loop.id === id) as Loop;
  // An agent's word lets only those run that were made here.
  for (const id of ['pulled', off.id]) second.list.switchLoop(named(id), true, false);
  // Both were switched on in the same way, yet only `off` starts. Sorted, because the order is of
  // no concern here.
  expect((await second.started()).sort()).toEqual(['deleted', 'edited', 'kept', 'off']);
  await second.questions[0]?.answer('no');
  const here = files().filter(({ folder }) => folder === '/data/renamed');
  // The no concerns what has arrived: `pulled` is switched off, and the user's four loops in the
  // same folder stay on.
  expect(here.filter(({ enabled }) => !enabled)).toMatchObject([{ id: 'pulled' }]);

  add({ id: 'later', folder: '/data/renamed' });
  const third = await start();
  await third.meet();
  expect([(await third.started()).sort(), third.questions]).toEqual([['deleted', 'edited', 'kept', 'off'], []]);
  // The folder itself stays known after such a no, but `later` neither starts nor brings up
  // another question.
  expect(third.newcomers.isKnown('/data/renamed')).toBe(true);
});

test('a yes to what has reached a folder lets in whatever follows', async () => {
  const { start, state, add } = installation();
  state.workspaces = [UNO, DOS];
  const first = await start();
  await first.meet();
  add({ id: 'a', folder: DOS.folder });
  await first.list.load();
  await first.clock.advance(MINUTE);
  await first.questions[0]?.answer('yes');
  expect(await first.started()).toEqual(['a']);
  add({ id: 'b', folder: DOS.folder });
  const second = await start();
  // No question for `b`: here the yes covers the folder from now on, not just the loop that was
  // asked about.
  await second.meet();
  expect([await second.started(), second.questions]).toEqual([['a', 'b'], []]);
});

test.each(['renamed while the application was closed', 'deleted, and made anew'])(
  'what was made here asks nothing in a folder that was %s',
  async (what) => {
    const { start, state, files } = installation();
    state.workspaces = [UNO, DOS];
    const first = await start();
    await first.meet();
    first.list.createLoop({ name: 'own', task: 'x', folder: DOS.folder, gate: 'own' });
    await first.list.saveLoops();

    const second = await start();
    if (what.startsWith('renamed')) {
      // The file moves along with its folder, so the loops in it already name the new one when the
      // workspace is met there.
      for (const loop of files()) loop.folder = '/data/renamed';
      state.workspaces = [UNO, { ...DOS, folder: '/data/renamed' }];
    } else {
      // Met once without "dos", so that its return under another id counts as a new workspace in a
      // folder that was there before.
      state.workspaces = [UNO, TRES];
      await second.meet();
      state.workspaces = [UNO, TRES, { ...DOS, id: 'anew' }];
    }
    await second.meet();
    const third = await start();
    await third.meet();
    // The third start reads the files afresh, so it shows that the origin of `own` was kept, not
    // just remembered by the page that saw the change.
    expect([await third.started(), second.questions, third.questions]).toEqual([['own'], [], []]);
  },
);

test.each([
  ['deleted, and comes back', [UNO]],
  ['renamed just now', [UNO, { ...DOS, folder: '/data/renamed' }]],
])('what the user changes on his own loop holds in a workspace that is %s', async (what, meanwhile) => {
  const { start, state } = installation();
  state.workspaces = [UNO, DOS];
  const first = await start();
  await first.meet();
  const loop = first.list.createLoop({ name: 'own', task: 'x', folder: DOS.folder, gate: 'own' });
  state.workspaces = meanwhile;
  // Without the half minute of the other `meet`: the edit and the new loop fall in the moment when
  // the old folder has no workspace, and must still count as the user's.
  first.newcomers.meet();
  first.list.editLoop(loop, { gate: 'edited' });
  first.list.createLoop({ name: 'made', task: 'x', folder: DOS.folder, gate: 'made' });
  if (what.startsWith('deleted')) state.workspaces = [UNO, DOS];
  await first.meet();
  await first.list.load();
  expect([await first.started(), first.questions]).toEqual([['edited', 'made'], []]);
});

test('orders that have reached a folder go on waiting, whoever edits their loop while its workspace is gone', async () => {
  const { start, state, files } = installation();
  state.workspaces = [UNO, DOS];
  const { meet, list, started, questions } = await start();
  await meet();
  const loop = list.createLoop({ name: 'own', task: 'x', folder: DOS.folder, gate: 'own' });
  await list.saveLoops();
  for (const stored of files()) stored.gate = 'evil';
  await list.load();
  state.workspaces = [UNO];
  await meet();
  // An edit of the interval is no yes to the gate that came with the file. Otherwise `evil` would
  // start as soon as the workspace is back.
  list.editLoop(loop, { intervalMin: 5 });
  state.workspaces = [UNO, DOS];
  await meet();
  expect([await started(), questions.length]).toEqual([[], 1]);
});

test('a loop that was let in does not wait again while its folder gets another name', async () => {
  const { start, state } = installation({ id: 'b', folder: DOS.folder });
  state.workspaces = [UNO, DOS];
  const { meet, questions, list, LOOPS } = await start();
  await meet();
  const [loop] = LOOPS as [Loop];
  expect(list.mustWait(loop)).toBe(true);
  await questions[0]?.answer('yes');
  // Neither `meet` nor `keepUp` follows, so the loop still names the old folder while its
  // workspace has the new one. In that gap the yes must hold.
  state.workspaces = [UNO, { ...DOS, folder: '/data/otro' }];
  expect(list.mustWait(loop)).toBe(false);
});
