// The board and the layout must stand up to the same mishaps, so each of these runs on both.
import * as fs from 'node:fs';
import { describe, expect, test } from 'vitest';
import {
  BOARD,
  board,
  cardsOf,
  LAYOUT,
  layout,
  photosOf,
  type StoreFolder,
  storeFolder,
  workspacesOf,
} from '../../../../test/board-store.ts';
import { systemError } from '../../../../test/faults.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';
import type { SaveBase } from '../../../workspaces/stored.ts';
import type { KanbanStore } from './index.ts';

/**
 * Puts both documents behind the same five names, so a test body works without knowing which one
 * it has. The difference lies in the calls: the board is read with `load` and saved as JSON text
 * in `value`, while the layout is read with `loadUi` and its fields are spread beside the base.
 */
const sides = [
  {
    main: BOARD,
    make: (ids: string[], docId = 'ours') => board(ids, { docId }),
    load: (store: KanbanStore) => store.load(),
    ids: (store: KanbanStore) => cardsOf(store.load()),
    save: (store: KanbanStore, base: SaveBase, ids: string[]) =>
      store.save({ ...base, value: JSON.stringify(board(ids)) }),
  },
  {
    main: LAYOUT,
    make: (ids: string[], docId = 'ours') => layout(ids, {}, docId),
    load: (store: KanbanStore) => store.loadUi(),
    ids: (store: KanbanStore) => workspacesOf(store.loadUi()),
    save: (store: KanbanStore, base: SaveBase, ids: string[]) => store.saveUi({ ...base, ...layout(ids) }),
  },
];

/**
 * Matched loosely, so a test can add the generation or value it expects. `externo` separates
 * another program's document from a conflict with a save that this same store made: the latter
 * comes back without it.
 */
const FOREIGN = { ok: false, conflict: true, externo: true };
const UNREADABLE = { ok: false, readOnly: true, why: 'copia ilegible (E/S)' };
const DIVERGENT = { ok: false, readOnly: true, why: 'copia divergente sin ranura libre' };

describe.each(sides)('$main', ({ main, make, load, ids, save }) => {
  const bak = `${main}.bak`;
  // The names under which a copy is set aside, in order: for `x` they are `x.inaccesible`,
  // `x.inaccesible-2` and `x.inaccesible-3`. Three is the limit that the tests about full slots
  // rely on.
  const slots = (copy: string) => ['', '-2', '-3'].map((number) => `${copy}.inaccesible${number}`);

  /** A store that has read generation 5, and the base that a page would build on. */
  function started() {
    const folder = storeFolder();
    folder.putBoth(main, 5, make(['a', 'b']));
    const store = folder.open();
    const read = load(store);
    // The hash comes from the store's own read, so a save on this base fits both the generation
    // and the bytes on disk. Tests reuse the base after the disk has changed, to play a page that
    // has not noticed.
    return { folder, store, base: { baseGen: 5, baseHash: read.ok ? read.hash : undefined } };
  }

  test('a save lands only on the generation and the bytes that it was built on', () => {
    const { folder, store, base } = started();
    // The generation is right and only the hash differs, which is enough for a refusal. The answer
    // carries the hash of what is really stored.
    expect(save(store, { baseGen: 5, baseHash: 'other' }, ['x'])).toMatchObject({ ...FOREIGN, hash: base.baseHash });
    // A `minGen` this far ahead is not followed: the save gets 5 + 1 = 6. The moderate one further
    // down is, where a floor of 10 over generation 6 gives 11.
    expect(save(store, { ...base, minGen: 2_000_000 }, ['c'])).toMatchObject({ ok: true, gen: 6, docId: 'ours' });
    // The same base once more, now one save behind. The exact comparison matters: an `externo` in
    // this answer would fail the test, because generation 6 is the store's own.
    expect(save(store, base, ['x'])).toEqual({
      ok: false,
      conflict: true,
      gen: 6,
      value: make(['c']),
      hash: expect.any(String),
    });
    expect(save(store, { baseGen: 6, minGen: 10 }, ['d'])).toMatchObject({ ok: true, gen: 11 });
    expect(folder.names()).toEqual([main, bak]);
  });

  // Both runs expect the same answers. That the main process has read the foreign document does
  // not mean that the page knows it, so the load must not make the page's old base acceptable.
  describe.each([
    ['noticed by the save', false],
    ['read by the main process first', true],
  ])('a document from outside, %s', (_, readFirst) => {
    // The generation may be higher, lower or equal: 9, 2 and 5 against the page's 5. None of them
    // may let the old base through.
    test.each([
      ['newer', 9, 'ours'],
      ['restored from a backup', 2, 'ours'],
      ['of the same generation', 5, 'ours'],
      ['of another folder', 5, 'theirs'],
    ])('%s', (_, gen, docId) => {
      const { folder, store, base } = started();
      folder.putBoth(main, gen, make(['theirs'], docId));
      if (readFirst) load(store);
      // The second one was already on its way.
      for (const sent of ['first', 'second']) {
        // Being refused once does not bring the page up to date. If the first refusal counted as
        // having seen the document, the second save, built on the same old base, would go over it.
        expect(save(store, base, [sent])).toMatchObject({ ...FOREIGN, gen, value: make(['theirs'], docId) });
      }
      expect(ids(store)).toEqual(['theirs']);
      // Naming the foreign generation as base is accepted within the same document. The save is
      // made with docId `ours`, so over `theirs` it stays refused even with the right generation.
      expect(save(store, { baseGen: gen }, ['built on it']).ok).toBe(docId === 'ours');
    });
  });

  test('a document that arrived during a read-only spell is still foreign', () => {
    const { folder, store, base } = started();
    folder.refuse('open', [main]);
    expect(load(store)).toMatchObject(UNREADABLE);
    folder.heal();
    // Written after the disk has healed and taken in by the next load. Leaving the read-only state
    // must not pass for the page having agreed to generation 9.
    folder.putBoth(main, 9, make(['theirs']));
    load(store);
    expect(save(store, base, ['ours'])).toMatchObject({ ...FOREIGN, gen: 9 });
  });

  test('saves go on after a high generation was taken in and a low one restored', () => {
    const { folder, store } = started();
    for (const gen of [70, 30]) {
      folder.putBoth(main, gen, make([`at ${gen}`]));
      load(store);
    }
    // The highest generation met was 70, yet the save over 30 gets 31. The late save that follows
    // loses to that 31, which is the store's own, so it must not be called foreign.
    expect(save(store, { baseGen: 30 }, ['edit'])).toMatchObject({ ok: true, gen: 31 });
    expect(save(store, { baseGen: 30 }, ['late'])).not.toHaveProperty('externo');
  });

  // Each row names the file operation during which the other program strikes. With `damaged` the
  // main copy is removed first, so that the store has the second one alone to go by and a copy to
  // repair.
  test.each([
    ['a save', 'fsync', `${bak}.tmp`, false],
    ['a repair', 'fsync', `${bak}.tmp`, true],
    ['a read', 'close', bak, true],
  ])('what another program writes in the middle of %s is not overwritten', (_, name, path, damaged) => {
    const { folder, store, base } = started();
    if (damaged) fs.rmSync(folder.path(main));
    folder.see = (operation) => {
      if (operation.name !== name || operation.path !== path) return;
      folder.heal();
      // Generation 6 is also what the interrupted save would take, 5 + 1, so the number alone
      // cannot tell the two documents apart.
      folder.put(main, 6, make(['theirs']));
    };
    expect(save(store, base, ['ours'])).toMatchObject({ ...FOREIGN, gen: 6 });
    expect(ids(store)).toEqual(['theirs']);
  });

  test.each([
    [main, 1],
    [bak, 1],
    [main, 2],
  ])('%s, written from outside during folder flush %i of a save, is not overwritten', (copy, flush) => {
    const { folder, store, base } = started();
    let flushes = 0;
    folder.see = ({ name, path }) => {
      // The counter moves only for flushes of the folder itself, since the earlier conditions cut
      // the expression short. It equals `flush` once, so the foreign copy is written a single
      // time.
      if (name === 'fsync' && path === '.zuv' && ++flushes === flush) folder.put(copy, 6, make(['theirs']));
    };
    // The intrusion comes too late for this save, which still succeeds. The next one has to find
    // it, and the load then unites two documents of generation 6: `theirs` and `ours`, without the
    // refused `next`.
    expect(save(store, base, ['ours'])).toMatchObject({ ok: true, gen: 6 });
    expect(save(store, { baseGen: 6 }, ['ours', 'next'])).toMatchObject(FOREIGN);
    expect(ids(store)).toEqual(['theirs', 'ours']);
  });

  // Each function gets the text of a sound copy and returns what replaces it; undefined removes
  // the file. The last row is valid JSON of generation 2, so it has to lose by its age and not by
  // being damaged.
  test.each<[string, (text: string) => string | undefined]>([
    ['touched', (text) => text],
    ['removed', () => undefined],
    ['emptied', () => ''],
    ['truncated', (text) => text.slice(0, -9)],
    ['followed by stray bytes', (text) => `${text}\0\0`],
    ['put back by an older one', () => JSON.stringify({ _zuvTgGen: 2, value: make(['old']) })],
  ])('one copy %s costs the page nothing', (_, spoil) => {
    // Either copy may be the spoilt one, so each gets a folder of its own. The save must build on
    // the other, at generation 5, and leave the two identical again.
    for (const copy of [main, bak]) {
      const { folder, store, base } = started();
      const text = spoil(folder.text(copy));
      if (text === undefined) fs.rmSync(folder.path(copy));
      else folder.putText(copy, text);
      expect(save(store, base, ['edit'])).toMatchObject({ ok: true, gen: 6 });
      expect(folder.text(main)).toBe(folder.text(bak));
    }
  });

  test('a damaged copy beside a sound one is kept, until there are three later ones', () => {
    const { folder, store } = started();
    // Five damaged texts, but `second` comes twice in a row and is kept once. That makes four
    // different ones, and the fourth pushes out `first`.
    for (const torn of ['first', 'second', 'second', 'third', 'fourth']) {
      folder.putText(main, torn);
      expect(ids(store)).toEqual(['a', 'b']);
      folder.now += 3 * DAY;
    }
    expect(keptDamaged(folder)).toEqual(['second', 'third', 'fourth']);
  });

  // The texts of the files put away as damaged, in the order of their names. It is declared after
  // a test that uses it, which works because test bodies run once the whole `describe` body has
  // been evaluated.
  const keptDamaged = (folder: StoreFolder) =>
    folder
      .names()
      .filter((name) => /\.(corrupt|unread)-\d+$/.test(name))
      .map(folder.text);

  describe('with both copies damaged', () => {
    const spoil = (folder: StoreFolder) => {
      for (const copy of [main, bak]) folder.putText(copy, `torn ${copy}`);
    };

    test('nothing is written for ten minutes, and then saves go on from the last one, however often', () => {
      const { folder, store, base } = started();
      const torn = [`torn ${main}`, `torn ${bak}`];
      let next = base;
      // Each round stays read-only at nine minutes and is open again at eleven. Round 1 shows `a`
      // and `b` at generation 5 and saves 6; round 2 shows `edit 1` at 6 and saves 7, up to 9 in
      // round 4.
      for (let time = 1; time <= 4; time++) {
        spoil(folder);
        const shown = make(time === 1 ? ['a', 'b'] : [`edit ${time - 1}`]);
        expect(load(store)).toMatchObject({ ok: false, readOnly: true, incierto: true, value: shown });
        folder.now += 9 * MINUTE;
        expect(save(store, next, ['x'])).toMatchObject({ ok: false, readOnly: true });
        expect([main, bak].map(folder.text)).toEqual(torn);
        folder.now += 2 * MINUTE;
        expect(load(store)).toMatchObject({ ok: true, gen: next.baseGen, value: shown });
        const saved = save(store, next, [`edit ${time}`]);
        expect(saved).toMatchObject({ ok: true, gen: 5 + time });
        next = { baseGen: 5 + time, baseHash: saved.ok ? saved.hash : undefined };
        folder.now += 3 * DAY;
      }
      // Two torn files in four rounds make eight, repeated texts included. The limit of three
      // later ones holds beside a sound copy; here no file held the document, so none is dropped.
      expect(keptDamaged(folder).sort()).toEqual([...torn, ...torn, ...torn, ...torn].sort());
      expect(folder.text(main)).not.toContain('_zuvTgApartada');
    });

    test('and no save that is known, there is no document until somebody saves one', () => {
      const { folder } = started();
      spoil(folder);
      // A new store has no memory of generation 5, so after the wait it has nothing to go back to.
      // It reports an empty document at generation 0, and the torn files no longer stand under the
      // names of the copies.
      const restarted = folder.open();
      expect(load(restarted)).toEqual({ ok: false, readOnly: true, why: expect.stringContaining('dañados') });
      folder.now += 11 * MINUTE;
      expect(load(restarted)).toMatchObject({ ok: true, gen: 0, value: null });
      expect(folder.names().filter((name) => [main, bak].includes(name))).toEqual([]);
      expect(save(restarted, { baseGen: 0 }, ['new']).ok).toBe(true);
    });

    test('what could not be read joins the board once it can', () => {
      const { folder, store, base } = started();
      for (const copy of [main, bak]) folder.put(copy, 8, make(['b', 'late']));
      folder.refuse('open', [main, bak, ...slots(main), ...slots(bak)]);
      load(store);
      folder.now += 11 * MINUTE;
      load(store);
      // The list now leaves out the two copies, so their places can be written again while the
      // set-aside files stay unreadable. Until those open, the store goes on from the generation 5
      // it remembers.
      folder.refuse('open', [...slots(main), ...slots(bak)]);
      expect(ids(store)).toEqual(['a', 'b']);
      expect(save(store, base, ['a', 'c']).ok).toBe(true);
      folder.heal();
      // `b` was in the base and the save dropped it, so it counts as deleted and stays away.
      // `late` was never seen by that page, so it is added.
      expect(ids(store)).toEqual(['a', 'c', 'late']);
      expect(folder.names().join()).not.toContain('inaccesible');
    });

    test('a set-aside copy that can be read is shown', () => {
      const { folder, store, base } = started();
      spoil(folder);
      // The readable file at generation 4 is shown although the store remembers generation 5. It
      // is marked uncertain, and saves stay blocked.
      folder.put(`${bak}.inaccesible`, 4, make(['aside']));
      expect(load(store)).toMatchObject({ readOnly: true, incierto: true, gen: 4, value: make(['aside']) });
      expect(save(store, base, ['x'])).toMatchObject({ ok: false, readOnly: true });
    });
  });

  test('a folder in the place of a copy holds the saves until it is gone', () => {
    const { folder, store, base } = started();
    fs.rmSync(folder.path(bak));
    fs.mkdirSync(folder.path(bak));
    expect(load(store)).toMatchObject({ ...DIVERGENT, incierto: true, value: make(['a', 'b']) });
    // An exact match: the refusal of a save has no value or `incierto`, unlike the answer to a
    // load.
    expect(save(store, base, ['x'])).toEqual(DIVERGENT);
    fs.rmdirSync(folder.path(bak));
    expect(save(store, base, ['x']).ok).toBe(true);
  });

  test('a full disk is reported, leaves no litter, and uses up no slots', () => {
    const { folder, store, base } = started();
    folder.refuse('writeFile', [`${bak}.tmp`], 'ENOSPC');
    expect(save(store, base, ['x'])).toMatchObject({ ok: false, error: 'ENOSPC' });
    folder.putText(main, 'torn');
    // Every load finds the torn copy and cannot write the repair. Four rounds must still leave one
    // kept file, or a disk that stays full would fill the slots with the same bytes.
    for (let round = 0; round < 4; round++) expect(ids(store)).toEqual(['a', 'b']);
    expect(keptDamaged(folder)).toEqual(['torn']);
    folder.heal();
    expect(save(store, base, ['x']).ok).toBe(true);
  });

  test('a save that published one copy, or could not flush the folder, counts and says so', () => {
    const { folder, store, base } = started();
    folder.refuse('rename', [`${main}.tmp`]);
    // One published copy is enough for the save to count as generation 6. The next load brings the
    // other copy level, even though flushing the folder fails by then.
    expect(save(store, base, ['x'])).toMatchObject({ ok: true, gen: 6, partial: true });
    folder.refuse('fsync', ['.zuv'], 'EIO');
    expect(load(store)).toMatchObject({ gen: 6, value: make(['x']) });
    expect(folder.text(main)).toBe(folder.text(bak));
    expect(save(store, { baseGen: 6 }, ['y'])).toMatchObject({ ok: true, dirsync: false });
    expect(store.resincroniza()).toBe(false);
    folder.heal();
    expect(store.resincroniza()).toBe(true);
  });

  /** The second copy went ahead and then could not be read for more than ten minutes. */
  function afterUnreadableSpell() {
    const { folder, store, base } = started();
    folder.put(bak, 8, make(['b', 'late']));
    folder.refuse('open', [bak, ...slots(bak)]);
    expect(load(store)).toMatchObject({ ...UNREADABLE, incierto: true, gen: 5, value: make(['a', 'b']) });
    folder.now += 9 * MINUTE;
    expect(save(store, base, ['x'])).toEqual(UNREADABLE);
    folder.now += 2 * MINUTE;
    expect(load(store)).toMatchObject({ ok: true, gen: 5 });
    // The unreadable copy has moved into a slot by now. Refusing just the slots keeps it out of
    // reach until a test heals the folder, while both normal places work.
    folder.refuse('open', slots(bak));
    return { folder, store, base };
  }

  test('a copy that was unreadable is adopted when nothing was saved meanwhile', () => {
    const { folder, store, base } = afterUnreadableSpell();
    folder.heal();
    // Nothing was saved since, so the set-aside document replaces the live one whole, `a` included
    // in what goes. It gets 9, one above its own 8, and a page still on generation 5 is refused.
    expect(load(store)).toMatchObject({ gen: 9, value: make(['b', 'late']) });
    expect(save(store, base, ['x'])).toMatchObject({ ...FOREIGN, gen: 9 });
    expect(folder.names()).not.toContain(`${bak}.inaccesible`);
  });

  test('after a save and a restart it brings back what only it holds, but not what was deleted meanwhile', () => {
    const { folder, store, base } = afterUnreadableSpell();
    expect(save(store, base, ['a', 'c']).ok).toBe(true);
    folder.heal();
    const restarted = folder.open();
    // The new store has to learn from the files that `b` was deleted by the save, since it shares
    // no memory with the one that made it.
    expect(ids(restarted)).toEqual(['a', 'c', 'late']);
    expect(save(restarted, { baseGen: 9 }, ['a']).ok).toBe(true);
    expect(folder.text(main)).not.toContain('_zuvTgApartada');
  });

  test('each spell of an unreadable copy gets its own ten minutes', () => {
    const { folder, store } = started();
    for (let spell = 0; spell < 2; spell++) {
      folder.refuse('open', [bak]);
      expect(load(store)).toMatchObject(UNREADABLE);
      folder.heal();
      // This sound read ends the spell. If the first wait were still counted a day later, the
      // second spell would open for saves at once and not be reported as unreadable.
      load(store);
      folder.now += DAY;
    }
  });

  test('bytes that were never read are never replaced', () => {
    const { folder, store } = started();
    // With every slot taken by something unread, the unreadable main copy has nowhere to go. It
    // therefore stays read-only even after three days, and a losing copy may not claim a slot
    // either.
    for (const slot of slots(main)) folder.putText(slot, 'unseen');
    folder.refuse('open', [main, ...slots(main)]);
    load(store);
    folder.now += 3 * DAY;
    expect(load(store)).toMatchObject(UNREADABLE);
    folder.put(main, 5, make(['loser']));
    folder.put(bak, 5, make(['winner']));
    folder.refuse('open', slots(main));
    load(store);
    expect(slots(main).map(folder.text)).toEqual(['unseen', 'unseen', 'unseen']);
  });

  test('a copy above the read cap is moved aside at once', () => {
    const { folder, store } = started();
    // Extends the file to 134,217,729 bytes, one more than 2 ** 27. The clock is not moved, so the
    // ten-minute wait plays no part, and the equal size afterwards shows that the file was moved
    // whole.
    fs.truncateSync(folder.path(main), 2 ** 27 + 1);
    expect(ids(store)).toEqual(['a', 'b']);
    expect(fs.statSync(folder.path(`${main}.inaccesible`)).size).toBe(2 ** 27 + 1);
  });

  test('whichever look at a losing copy fails, a save does not go over it', () => {
    // Round n makes the nth `stat` of the main copy fail. The outcome of the save is left open,
    // since refusing and succeeding are both fine; what counts is that `theirs` is still there
    // afterwards.
    for (let failing = 1; failing <= 12; failing++) {
      const { folder, store, base } = started();
      const ours = folder.text(bak);
      folder.put(main, 5, make(['theirs']));
      folder.putText(bak, ours);
      let looks = 0;
      folder.see = ({ name, path }) => {
        if (name === 'stat' && path === main && ++looks === failing) throw systemError('EIO');
      };
      save(store, base, ['a', 'b', 'edit']);
      folder.heal();
      load(store);
      expect(ids(store)).toContain('theirs');
    }
  });

  test('a set-aside copy of unproven descent takes nothing from the live document', () => {
    const { folder, store } = started();
    folder.put(`${main}.inaccesible`, 8, make(['b', 'late']));
    // Its generation 8 is above the live 5, but nothing shows that it grew out of the live
    // document. So the lack of `a` is not read as a deletion, and `a` is added behind.
    expect(ids(store)).toEqual(['b', 'late', 'a']);
  });

  test('a merge does not go over a loser that has just arrived', () => {
    const { folder, store } = started();
    folder.put(`${main}.inaccesible`, 5, make(['a', 'aside']));
    folder.put(bak, 5, make(['a', 'loser']));
    folder.put(main, 5, make(['a', 'winner']));
    expect(ids(store)).toEqual(['a', 'winner', 'aside', 'loser']);
  });

  test.each([
    ['a loser', JSON.stringify({ _zuvTgGen: 5, value: make(['loser']) }), ['loser']],
    ['a corrupt copy', 'torn', []],
  ])('%s that waits for a slot does not hold up the merge that frees the slots', (_, text, gained) => {
    const { folder, store } = started();
    // Fills all three slots of the second copy, so whatever that copy holds next has to wait. The
    // merge must go ahead without it, because the merge is what empties the slots.
    for (const [index, slot] of slots(bak).entries()) folder.put(slot, 5, make(['a', `aside ${index}`]));
    folder.putText(bak, text);
    folder.put(main, 5, make(['a', 'b']));
    expect(ids(store)).toEqual(['a', 'b', 'aside 0', 'aside 1', 'aside 2', ...gained]);
    expect(JSON.stringify(photosOf(store)).includes('loser')).toBe(gained.length > 0);
    expect(save(store, { baseGen: 6 }, ['edit']).ok).toBe(true);
  });

  test('a merge that cannot be written is tried again after a minute', () => {
    const { folder, store } = started();
    folder.put(`${main}.inaccesible`, 5, make(['a', 'aside']));
    folder.refuse('writeFile', [`${main}.tmp`], 'ENOSPC');
    load(store);
    folder.heal();
    // The disk is already well here, so only the pause after the failed write keeps `aside` out. A
    // minute later the same load brings it in.
    expect(ids(store)).toEqual(['a', 'b']);
    folder.now += MINUTE;
    expect(ids(store)).toEqual(['a', 'b', 'aside']);
  });

  test('when both copies vanish, a set-aside one is the document', () => {
    const { folder, store } = afterUnreadableSpell();
    // Removing both without `force` also requires that both exist: the unreadable copy had been
    // replaced by a fresh one. The remembered `a` and `b` must then give way to the set-aside
    // file.
    for (const copy of [main, bak]) fs.rmSync(folder.path(copy));
    folder.heal();
    expect(ids(store)).toEqual(['b', 'late']);
  });
});
