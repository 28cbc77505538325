/*
 * Runs the layout writer against the real store and its files, on a clock that the tests advance.
 * `running` puts generation 5 with "a" and "b" on disk and starts a page, which settles its start
 * state, does the start-up send and then loads its list. A test edits through `change`, lets time
 * pass or flushes, and reads the result back from the file, the photos, the toasts and the page
 * storage. Handing the `cache` of one page to the next plays a reload. Writing to the disk
 * directly plays another copy of the page, a sync client or a restored backup.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { startBoard } from '../../../test/trash.ts';
import { DAY, MINUTE } from '../../base/durations.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { KeptPhotos } from '../../board/channels.ts';
import { readFirstList } from '../first-list.ts';
import { parseWorkspaces } from '../list.ts';
import { dataRoot, zuvPaths } from '../main/index.ts';
import type { LayoutDocument, Workspace } from '../records.ts';
import { settle } from '../settle.ts';
import type { StartContext } from '../start-context.ts';
import { createStartState } from '../start-state.ts';
import type { LayoutSaveRequest } from '../stored.ts';
import { waits } from '../waits.ts';
import { createWriterState } from '../writer-state.ts';
import type { Writer } from './context.ts';
import { kbUiEnviaADisco, sendAtStart } from './send.ts';

type Main = ReturnType<typeof startBoard>;

/**
 * The tests count in the writer's own waits, so they follow when those change.
 */
const { layoutDebounce: DEBOUNCE, layoutRetry: RETRY } = waits;

const space = (id: string, name = id): Workspace => ({ id, name, panels: [] });
const listText = (...ids: string[]) => JSON.stringify(ids.map((id) => space(id)));
const names = (list: Workspace[]) => list.map(({ name }) => name).join();
const fileOf = ({ world }: Main) => join(zuvPaths(world.root).data, 'ui-keys.json');

/**
 * Reads the file itself and not the store's memory, so a save that was only answered but not
 * written would show.
 */
function disk(main: Main) {
  const stored: { _zuvTgGen: number; value: LayoutDocument } = JSON.parse(readFileSync(fileOf(main), 'utf8'));
  return { gen: stored._zuvTgGen, ...stored.value, names: names(parseWorkspaces(stored.value.keys.workspaces)) };
}

/** Puts a layout on disk, as a sync client would. */
function putOnDisk(main: Main, gen: number, keys: LayoutDocument['keys'], docId = 'ours') {
  // A board that has saved nothing yet may have no such folder.
  mkdirSync(zuvPaths(main.world.root).data, { recursive: true });
  const text = JSON.stringify({ _zuvTgGen: gen, value: { keys, docId } });
  // The backup gets the same text, so that neither of the two still holds the layout of before.
  for (const ending of ['', '.bak']) writeFileSync(fileOf(main) + ending, text);
}

/**
 * One entry for each kept photo, as the joined names of its workspaces; no photos at all give an
 * empty list.
 */
function photos(main: Main): string[] {
  const kept = main.callNow('kb:recuerdo-load') as KeptPhotos | null;
  return kept?.fotos.map(({ json }) => names(parseWorkspaces(JSON.parse(json).keys.workspaces))) ?? [];
}

/** A page from its first statement on, over the real store. `cache` is its page storage. */
function startPage(main: Main, cache: Record<string, string> = {}, { loads = true, reads = true } = {}) {
  // Both faults are off at first: no key is called "", and awaiting undefined holds nothing back.
  // They are read at each call, so a test can switch them while the page runs.
  const faults = { refusedKey: '', answersWait: undefined as Promise<void> | undefined };
  // Works on the caller's own object. Two pages that are given the same `cache` therefore share
  // one storage, as a page and its successor do.
  const storage = {
    getItem: (key) => cache[key] ?? null,
    removeItem: (key) => void delete cache[key],
    setItem(key, value) {
      if (key === faults.refusedKey) throw new Error('full');
      cache[key] = value;
    },
  } as KeyValueStorage;
  const api = {
    zuvRootSync: () => null,
    zuvRestoreStateSync: () => null,
    // Null here plays a first read that failed, while saves still reach the store.
    uiLoadSync: () => (reads ? main.callNow('ui:load-sync') : null),
    kbRecuerdoSave: (photo: unknown) => main.callNow('kb:recuerdo-save', photo),
    uiSaveSync: vi.fn((request: LayoutSaveRequest) => main.callNow('ui:save-sync', request)),
    uiSave: vi.fn(async (request: LayoutSaveRequest) => {
      // The store has done its work before the wait begins. A held answer thus means a save that
      // has landed and of which the page does not know yet.
      const answer = await main.invoke('ui:save', request);
      await faults.answersWait;
      return answer;
    }),
  };
  const toasts: string[] = [];
  const news: string[] = [];
  const writer: Writer = {
    api: api as Writer['api'],
    storage,
    clock: main.clock,
    state: createWriterState(),
    start: createStartState(),
    live: { WORKSPACES: [], activeWsId: null },
    showToast: (text) => void toasts.push(text),
    showNews: (text) => void news.push(text),
    listReplaced: vi.fn(),
  };
  // The order counts: the start state is settled first, the start-up send may still replace the
  // chosen layout, and only then is the live list read from it. Without `loads` the live list
  // stays empty, as on a page that is not ready.
  settle(writer as unknown as StartContext, writer.start);
  sendAtStart(writer);
  if (loads) Object.assign(writer.live, readFirstList(writer, writer.start));

  // The promise runs its callback at once, so `release` is the real one when it is returned. After
  // the release the promise stays resolved, and later answers are no longer held.
  function holdAnswers(): () => void {
    let release = () => {};
    faults.answersWait = new Promise((resolve) => {
      release = resolve;
    });
    return release;
  }
  // Does what an edit on the page does: live list, page storage, then the delayed send. It writes
  // to `cache` directly and so goes past `refusedKey`.
  function change(...list: Workspace[]) {
    writer.live.WORKSPACES = list;
    cache.workspaces = JSON.stringify(list);
    return kbUiEnviaADisco(writer);
  }
  // The spread copies references: `live`, `state` and `start` are the writer's own objects, and a
  // change to their fields reaches it.
  return {
    ...writer,
    writer,
    api,
    cache,
    faults,
    toasts,
    news,
    holdAnswers,
    change,
    flush: () => kbUiEnviaADisco(writer, true),
  };
}

function running(options: Parameters<typeof startBoard>[0] = {}) {
  const main = startBoard(options);
  // Comes before the page, which must find this layout on its first read.
  putOnDisk(main, 5, { workspaces: listText('a', 'b'), activeWorkspace: 'a' });
  return { main, page: startPage(main), pass: main.clock.advance };
}

describe('saving', () => {
  test('changes travel together, and the next start has nothing to write', async () => {
    const { main, page, pass } = running();
    page.change(space('a'));
    await pass(DEBOUNCE - 1);
    // One tick before the first send is due. `_hydrated` belongs to the page only, and the file
    // below does not have it.
    expect(page.change({ ...space('a', 'A'), _hydrated: false })).toEqual({ ok: false, pendiente: true });
    await pass(RETRY);
    expect(page.api.uiSave).toHaveBeenCalledOnce();
    expect(disk(main)).toMatchObject({ gen: 6, keys: { workspaces: JSON.stringify([space('a', 'A')]) } });

    const next = startPage(main, page.cache);
    // The same list under the same generation needs no write, so the file stays at 6.
    expect(next.flush()).toEqual({ ok: true, sinCambios: true });
    expect([names(next.live.WORKSPACES), disk(main).gen, photos(main)]).toEqual(['A', 6, []]);
  });

  test('going back is no change, unless a send is in flight', async () => {
    const { main, page, pass } = running();
    page.change(space('a'));
    // The list equals the confirmed one again before anything was sent, which also calls off the
    // waiting send.
    expect(page.change(space('a'), space('b'))).toEqual({ ok: true, sinCambios: true });
    await pass(RETRY);
    expect(page.api.uiSave).not.toHaveBeenCalled();

    const release = page.holdAnswers();
    page.change(space('a'));
    await pass(DEBOUNCE);
    // This equals the last confirmed list too, but the list of "a" alone has already landed as
    // generation 6. Taking it for no change would leave the disk without "b"; the second send
    // makes generation 7.
    page.change(space('a'), space('b'));
    release();
    await pass(DEBOUNCE);
    expect(disk(main)).toMatchObject({ gen: 7, names: 'a,b' });
  });

  test('a page that died before its send brings the change at the next start', () => {
    const { main, page } = running();
    // No time passes, so the change is in page storage only and the disk is still at 5. The next
    // page's start-up send writes it as 6.
    page.change(space('a', 'unsent'));
    expect(names(startPage(main, page.cache).live.WORKSPACES)).toBe('unsent');
    expect(disk(main)).toMatchObject({ gen: 6, names: 'unsent' });
  });

  test.each([
    ['holds', 'second', 'second'],
    ['refused', 'older', 'first'],
  ])('a page dies between two sends, and its storage %s the last change', async (_, cached, kept) => {
    const { main, page, pass } = running();
    const release = page.holdAnswers();
    page.change(space('a', 'first'));
    await pass(DEBOUNCE);
    page.change(space('a', 'second'));
    // The disk has "first" by now, and the live list is "second". The cache either holds that too,
    // and must win at the next start, or has kept something older, which must not pass for the
    // newer version.
    page.cache.workspaces = JSON.stringify([space('a', cached)]);
    release();
    // Lets the held answer in without reaching the time of the second send.
    await pass(0);
    expect(names(startPage(main, page.cache).live.WORKSPACES)).toBe(kept);
  });

  test('the flush overtakes a send in flight, whose late answer changes nothing', async () => {
    const { main, page, pass } = running();
    const release = page.holdAnswers();
    page.change(space('a', 'first'));
    await pass(DEBOUNCE);
    page.change(space('a', 'second'));
    // The held send made generation 6, the flush makes 7. The late answer speaks of 6 and must not
    // turn the page back to it.
    expect(page.flush()).toMatchObject({ ok: true, gen: 7 });
    // A copy, since `page.cache` itself goes on changing and would equal itself below.
    const cache = { ...page.cache };
    release();
    await pass(2 * RETRY);
    expect([page.cache, page.toasts]).toEqual([cache, []]);
    expect(disk(main)).toMatchObject({ gen: 7, names: 'second' });
  });

  test('of two overlapping sends the later one lands in the end', async () => {
    const { main, page, pass } = running();
    const release = page.holdAnswers();
    // Both sends reach the store before the page has heard of the first.
    for (const name of ['first', 'second']) {
      page.change(space('a', name));
      await pass(DEBOUNCE);
    }
    release();
    await pass(0);
    // The answer to the first send must not put its older list over the newer one in page storage.
    expect(page.cache.workspaces).toContain('second');
    await pass(RETRY + DEBOUNCE);
    expect([disk(main).names, page.toasts]).toEqual(['second', []]);
  });

  test('a full page storage never holds an older list under a newer generation', () => {
    const { main, page } = running();
    page.faults.refusedKey = 'workspaces';
    // Set without `change`, which would write the list to the cache in spite of the refused key.
    // The flush saves "new" on disk, while the cache cannot take it, so its version must not
    // advance either.
    page.live.WORKSPACES = [space('a', 'new')];
    page.flush();
    expect(names(startPage(main, page.cache).live.WORKSPACES)).toBe('new');
  });

  test('a list that is not loaded never travels as an empty one', () => {
    const { main, page } = running();
    // The tombstone of "x" gives the page something to send, so a save does happen: the generation
    // rises to 6. Its list is the chosen or cached one, as the live one is empty.
    startPage(main, { ...page.cache, wsBorrados: `{"x":${main.clock.now()}}` }, { loads: false }).flush();
    expect(disk(main)).toMatchObject({ gen: 6, names: 'a,b' });
  });

  test('a refused empty list brings the good one back', () => {
    const { page } = running();
    page.live.WORKSPACES = [];
    // With an empty live list too, "[]" is what travels. The store refuses it and answers with its
    // good layout, which `takeBack` puts into the live list and the cache.
    page.start._kbUiElegida = { workspaces: '[]' };
    expect(page.flush()).toMatchObject({ ok: false, rejected: 'empty', sinCambios: true });
    expect([names(page.live.WORKSPACES), page.cache.workspaces]).toEqual(['a,b', listText('a', 'b')]);
  });

  test('a stale base is resent once, and after a second conflict only with the retry', async () => {
    const { main, page, pass } = running();
    // Raises the generation behind the page's back. The final 8 is the 5 of the start, two of
    // these and one save of ours.
    const otherSave = () => main.callNow('ui:save-sync', { keys: { activeWorkspace: 'b' } });
    page.change(space('a', 'mine'));
    for (const _ of [1, 2]) {
      otherSave();
      await pass(DEBOUNCE);
    }
    await pass(RETRY);
    expect(page.api.uiSave).toHaveBeenCalledTimes(2);
    await pass(DEBOUNCE);
    expect(disk(main)).toMatchObject({ gen: 8, names: 'mine' });
  });
});

describe('failing', () => {
  test('a disk that refuses is tried until it takes the layout, with a warning every ten minutes', async () => {
    // Turned on only after the start, so that the board can set itself up and the page has read
    // its layout.
    let full = false;
    const fs = watchedFs(({ to }) => {
      if (full && to?.includes('ui-keys')) throw systemError('ENOSPC');
    });
    const { main, page, pass } = running({ services: { fs } });
    full = true;
    page.change(space('a'));
    await pass(11 * MINUTE);
    const warning = '⚠ La disposición de espacios no se ha podido guardar en la carpeta .zuv: ENOSPC';
    expect(page.toasts).toEqual([warning, warning]);
    // This is what the file still holds, yet the answer is not `sinCambios`: after the failed
    // sends the layout counts as open.
    expect(page.change(space('a'), space('b'))).toMatchObject({ pendiente: true });
    // Sent once while the disk still refuses. The retry must then bring this list and not the one
    // that failed first.
    page.change(space('b'));
    await pass(DEBOUNCE);
    full = false;
    await pass(RETRY + DEBOUNCE);
    expect(disk(main).names).toBe('b');
  });

  test('without a data root it waits in silence; a rejected call is told', async () => {
    const { main, page, pass } = running();
    // The store reads this shared field on each test's behalf, so it has to be set back before the
    // save can land.
    dataRoot.zuvRootPath = null;
    page.change(space('a'));
    await pass(MINUTE);
    expect(page.toasts).toEqual([]);
    dataRoot.zuvRootPath = main.world.root;
    // Fails a single call before it reaches the store. The retry within the same minute goes
    // through, so one toast and the saved list come together.
    page.api.uiSave.mockRejectedValueOnce(new Error('cut'));
    await pass(MINUTE);
    expect([page.toasts, disk(main).names]).toEqual([[expect.stringMatching(/: cut$/)], 'a']);
  });
});

describe('a layout of another origin', () => {
  test('of the same folder is united with ours, without what either side deleted', async () => {
    const { main, page, pass } = running();
    const now = main.clock.now();
    // "b" was deleted on their side just now. "ancient" is more than a year old and is no longer
    // in the tombstones that are saved.
    const wsBorrados = JSON.stringify({ b: now, ancient: now - 366 * DAY });
    putOnDisk(main, 9, { workspaces: listText('theirs', 'a', 'deleted'), activeWorkspace: 'b', wsBorrados });
    page.start._wsBorradosSesion.add('deleted');
    page.live.activeWsId = 'b';
    // Their order comes first with our record for "a", then what only we have: "theirs",
    // "renamed", "deleted", "b", "mine". The session's deletion takes out "deleted" and their
    // tombstone "b", which leaves three.
    page.change(space('a', 'renamed'), space('b'), space('mine'));
    // One wait for the send that meets the other layout, one for the send of the union.
    await pass(2 * DEBOUNCE);

    const { keys, ...stored } = disk(main);
    expect(stored).toMatchObject({ gen: 10, names: 'theirs,renamed,mine' });
    expect(Object.keys(JSON.parse(keys.wsBorrados ?? '')).sort()).toEqual(['b', 'deleted']);
    // Both sides had "b" active, which is gone, so the first of the union takes its place.
    expect([keys.activeWorkspace, page.live.activeWsId]).toEqual(['theirs', 'theirs']);
    expect(page.listReplaced).toHaveBeenCalledExactlyOnceWith('b');
    // No photo: their record of "a" lost to ours, but it equals the one that this page had last
    // seen saved.
    expect([page.toasts, photos(main)]).toEqual([[expect.stringContaining('se han unido')], []]);
  });

  test('that changed one of our workspaces loses to our record, and is kept as a photo', () => {
    const { main, page } = running();
    // "their name" is in neither the union nor the last confirmed layout, so it would be lost
    // without the photo. Their "b" is the confirmed one, and alone would be no reason for a photo.
    putOnDisk(main, 9, { workspaces: JSON.stringify([space('a', 'their name'), space('b')]) });
    page.change(space('a'), space('b', 'our name'));
    page.flush();
    expect([disk(main).names, photos(main)]).toEqual(['a,our name', ['their name,b']]);
  });

  test('under the same generation is noticed, also after another page has read it', () => {
    const { main, page } = running();
    // The page knows generation 5 as well, so the number cannot tell the two layouts apart.
    putOnDisk(main, 5, { workspaces: listText('a', 'theirs') });
    startPage(main);
    page.change(space('a'), space('mine'));
    page.flush();
    expect(disk(main).names).toBe('a,theirs,mine');
  });

  test('is not merged again for an answer that comes late', async () => {
    const { main, page, pass } = running();
    const release = page.holdAnswers();
    putOnDisk(main, 9, { workspaces: listText('a', 'theirs') });
    page.change(space('a'), space('mine'));
    await pass(DEBOUNCE);
    // Meets generation 9 itself, unites and lands as 10, all while the first answer is held. That
    // answer reports the same conflict, and a second merge would show a second toast.
    page.flush();
    release();
    await pass(2 * RETRY);
    expect([disk(main).gen, page.toasts.length]).toEqual([10, 1]);
  });

  test('wins over a page that began before there was any', () => {
    const main = startBoard();
    const page = startPage(main);
    // The page has never seen this layout. What it began with is not new work and does not join
    // the list.
    main.callNow('ui:save-sync', { keys: { workspaces: listText('a', 'b') } });
    page.flush();
    expect(disk(main).names).toBe('a,b');
  });

  test('no longer wins for a failed first read once a save has landed', () => {
    const { main, page: earlier } = running();
    const page = startPage(main, earlier.cache, { reads: false });
    // This save is confirmed, and from here on the page knows where it stands. The later layout is
    // therefore united under our record: "renamed" wins, where the disk's rule would have kept
    // "a".
    page.flush();
    putOnDisk(main, 9, { workspaces: listText('a', 'theirs') });
    page.change(space('a', 'renamed'));
    page.flush();
    expect(disk(main).names).toBe('renamed,theirs');
  });

  test('that comes during the resend is not written over', async () => {
    const { main, page, pass } = running();
    page.change(space('a'), space('mine'));
    for (const [gen, id] of [
      [8, 'first'],
      [9, 'second'],
    ] as const) {
      // The first round yields "a,first,mine". The second layout arrives before that is on disk
      // and lacks "first", so the next union is "a,second" followed by our "first" and "mine".
      putOnDisk(main, gen, { workspaces: listText('a', id) });
      await pass(DEBOUNCE);
    }
    await pass(2 * RETRY);
    expect(disk(main).names).toBe('a,second,first,mine');
  });

  test('gives way to a union that equals what was last confirmed', async () => {
    const { main, page, pass } = running();
    // Only the first match is replaced: the id stays "a" and its name becomes "x". Our record wins
    // and their "b" comes along, which gives exactly the list confirmed at the start. It must be
    // sent all the same, since the disk holds "x".
    putOnDisk(main, 9, { workspaces: listText('a', 'b').replace('"name":"a"', '"name":"x"'), activeWorkspace: 'a' });
    page.change(space('a'));
    await pass(2 * DEBOUNCE);
    expect(disk(main)).toMatchObject({ gen: 10, names: 'a,b' });
  });

  test('of another folder wins, gains only new work, and ours is kept as a photo', () => {
    const { main, page } = running();
    putOnDisk(main, 2, { workspaces: listText('x', 'a'), activeWorkspace: 'x' }, 'theirs');
    // One case for each rule: "a" is on both sides and the disk's record stays, "b" was there at
    // the start and is dropped, "new" is added, and "Workspace 4" with its one empty panel is an
    // unused default.
    page.change(space('a', 'renamed'), space('b'), space('new'), { ...space('d', 'Workspace 4'), panels: [null] });
    expect(page.flush()).toMatchObject({ ok: true });
    // Generation 6 follows the 5 of the start, not the 2 in the file. The document id is now that
    // of the folder.
    expect(disk(main)).toMatchObject({ gen: 6, docId: 'theirs', names: 'x,a,new', keys: { activeWorkspace: 'x' } });
    expect(photos(main)).toEqual(['renamed,b,new,Workspace 4']);
    expect(page.toasts).toEqual([expect.stringContaining('es la que se muestra')]);
    expect(page.cache).toMatchObject({ zuvUiDoc: 'theirs', zuvUiRev: '6', activeWorkspace: 'x' });
  });

  test('takes no workspace on a folder for the default one, whatever that is called', () => {
    const { main, page } = running();
    putOnDisk(main, 2, { workspaces: listText('x') }, 'theirs');
    // The name matches the pattern of a default workspace, but the folder shows that the user made
    // it.
    page.change(space('a'), { ...space('new', 'Workspace 2'), folder: '/data/Workspace 2' });
    page.flush();
    expect(disk(main).names).toBe('x,Workspace 2');
  });

  test.each<[string, Record<string, string>]>([
    ['no cache', {}],
    ['an older cache', { workspaces: listText('old'), zuvUiRev: '3', zuvUiDoc: 'ours' }],
  ])('that could not be read at the start wins over %s', (_, cache) => {
    const { main } = running();
    const page = startPage(main, cache, { reads: false });
    page.flush();
    expect([names(page.live.WORKSPACES), page.live.activeWsId, disk(main).names]).toEqual(['a,b', 'a', 'a,b']);
  });

  test('met by the start-up send is what the page then loads', () => {
    const { main } = running();
    const page = startPage(main, { workspaces: listText('old') }, { loads: false, reads: false });
    // The last argument makes this a send of the cached layout. Its merge leaves the live list
    // alone and puts the result into the start state, from which `readFirstList` then takes it.
    expect(kbUiEnviaADisco(page.writer, true, true)).toMatchObject({ ok: true });
    expect(page.live).toEqual({ WORKSPACES: [], activeWsId: null });
    expect([names(readFirstList(page, page.start).WORKSPACES), photos(main)]).toEqual(['a,b', ['old']]);
  });

  test('that won at the start leaves the cached one as a photo', () => {
    const { main } = running();
    // The cached list has no generation and no document id beside it, so nothing shows that it is
    // newer than the disk's.
    startPage(main, { workspaces: listText('old') });
    expect(photos(main)).toEqual(['old']);
  });
});

describe('an older copy', () => {
  /** Yesterday's layout lists "b", and "c" with a folder, which the user has deleted since. */
  async function sinceYesterday() {
    const { main, page, pass } = running();
    const spaces = [space('a'), space('b'), { ...space('c'), folder: '/data/c' }];
    const yesterday = { workspaces: JSON.stringify(spaces), activeWorkspace: 'a' };
    function remove(id: string) {
      const { wsBorrados = '{}' } = page.cache;
      page.cache.wsBorrados = JSON.stringify({ ...JSON.parse(wsBorrados), [id]: main.clock.now() });
    }
    for (const id of ['b', 'c']) remove(id);
    page.change(space('a', 'today'));
    await pass(DEBOUNCE);
    // Brings back the file at generation 5 with the workspaces deleted since, while the page and
    // its storage know of 6.
    const restore = () => putOnDisk(main, 5, yesterday);
    return { main, page, pass, restore, remove };
  }
  // "b" has no folder and "c" has one, hence the wording for the mixed case.
  const NEWS = expect.stringMatching(
    /borraste después: «b», «c»\. .*los que tienen carpeta propia.*«Nuevo espacio de trabajo»/,
  );

  test('that was restored before the start changes nothing, and its deleted workspaces are told of once', async () => {
    const { main, page, restore } = await sinceYesterday();
    for (const news of [[NEWS], []]) {
      restore();
      // A new board on the same files remembers nothing of the earlier one. The cache goes along,
      // and with it the record of what the user was told: the second round has no news.
      const next = startPage(startBoard({ world: main.world }), page.cache);
      expect([names(next.live.WORKSPACES), disk(main).names]).toEqual(['today', 'today']);
      expect([next.news, next.toasts]).toEqual([news, []]);
    }
  });

  test('that a sync client brings over and over is no news either', async () => {
    const { main, page, pass, restore } = await sinceYesterday();
    // Here the board and the page run on. The old file comes before each edit, and each edit must
    // still land.
    for (const name of ['first', 'second', 'third']) {
      restore();
      page.change(space('a', name));
      await pass(2 * DEBOUNCE);
      expect(disk(main).names).toBe(name);
    }
    expect([page.news, page.toasts]).toEqual([[NEWS], []]);
  });

  test('is no news where the folder of a deleted workspace has another now, or nobody had used it', async () => {
    const { main, page, pass, remove } = await sinceYesterday();
    for (const id of ['d', 'e']) remove(id);
    const onFolder = (id: string) => ({ ...space(id), folder: '/data/uno' });
    // "d" is an unused default workspace. "e" lies on the folder that "a" is about to take, so its
    // content is still within reach. Neither is worth telling, although both were deleted.
    putOnDisk(main, 5, { workspaces: JSON.stringify([space('d', 'Workspace 1'), onFolder('e')]) });
    page.change(onFolder('a'));
    await pass(2 * DEBOUNCE);
    expect([disk(main).names, page.news]).toEqual(['a', []]);
  });
});

test('a layout that is damaged for good gives way to ours, but not to a default workspace that nobody has used', async () => {
  const { main, page, pass } = running();
  const spoil = () => {
    // With the backup torn as well, there is no copy left to read the layout from.
    for (const ending of ['', '.bak']) writeFileSync(fileOf(main) + ending, 'torn');
  };
  spoil();
  page.change(space('a', 'edited'));
  // Long enough for the store to give the file up and for a retry to write ours.
  await pass(12 * MINUTE);
  expect(disk(main).names).toBe('edited');

  spoil();
  const restarted = startBoard({ world: main.world });
  // The list now comes from the page storage alone. It is the user's own, so it may replace the
  // damaged file too.
  startPage(restarted, page.cache).flush();
  await restarted.clock.advance(12 * MINUTE);
  expect(disk(main).names).toBe('edited');

  spoil();
  const later = startBoard({ world: main.world });
  // Without a cache the page has nothing but a default workspace to offer.
  const next = startPage(later, {});
  next.change(...next.live.WORKSPACES);
  await later.clock.advance(12 * MINUTE);
  // The flush runs before the look at the file. It finds nothing to save, and no layout file has
  // been written.
  expect([next.flush(), existsSync(fileOf(main))]).toEqual([{ ok: true, sinCambios: true }, false]);
  // A workspace of the user's own ends the holding back, and the file is written again.
  next.change(space('w', 'mine'));
  await later.clock.advance(2 * DEBOUNCE);
  expect(disk(main).names).toBe('mine');
});
