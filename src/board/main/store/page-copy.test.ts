/*
 * Checks what a store still knows of its page's saves when it is opened anew, when damaged files
 * have to be replaced, and when another program keeps writing. The first two cases give the store
 * a last-save file in the profile, and opening the folder again stands for a restart. The last one
 * looks at the arguments that reach `descend`, to count the boards held in memory.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { BOARD, board, storeFolder } from '../../../../test/board-store.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { SaveBase } from '../../../workspaces/stored.ts';
import { descend } from '../../lineage.ts';

// With `spy` the real functions still run and their calls are recorded.
vi.mock('../../lineage.ts', { spy: true });

test.each(['the last save', 'an older file'])(
  'a store that begins anew beside its page, over %s, knows what the page has saved',
  (found) => {
    const folder = storeFolder();
    const open = () => folder.open({ lastSave: join(folder.profile, 'last.json') });
    const store = open();
    store.save({ value: board(['a']) });
    const older = JSON.parse(folder.text(BOARD));
    const saved = store.save({ baseGen: 1, value: board(['a=ours']) });
    const next = open();
    // Asking here makes the store read the last save while the board is unchanged. In the other
    // case its first look already meets the older file.
    if (found === 'the last save') expect(next.hasNews()).toBe(false);
    // The first save's board and lineage under generation 9: the number is higher, the content
    // older. The lineage must decide, hence `isOlder`.
    folder.putBoth(BOARD, 9, older.value, { _zuvTgLinaje: older._zuvTgLinaje });
    expect(next.hasNews()).toBe(true);
    const base = { baseGen: 2, baseHash: saved.ok ? saved.hash : '' };
    expect(next.news(base)?.meeting).toMatchObject({ isOlder: true, verdicts: { 'title:a': 'ours' } });
  },
);

test('a save that is cut short, or finds no room, while damaged files give way to the last one loses no board', () => {
  const folder = storeFolder();
  const open = () => folder.open({ lastSave: join(folder.profile, 'last.json') });
  const copies = [BOARD, `${BOARD}.bak`];
  open().save({ value: board(['a']) });
  for (const copy of copies) folder.putText(copy, 'torn');
  const store = open();
  store.load();
  folder.now += 11 * MINUTE;
  folder.refuse('writeFile', [`${BOARD}.tmp`, `${BOARD}.bak.tmp`], 'ENOSPC');
  expect(store.load()).toMatchObject({ ok: false, readOnly: true, value: board(['a']) });
  // The damaged files are already put away and no new ones could be written, as after a crash
  // between the two steps. A new store must then find the last save and not take the folder for an
  // empty board.
  expect(folder.names().filter((name) => copies.includes(name))).toEqual([]);
  folder.heal();
  expect(open().load()).toMatchObject({ ok: true, value: board(['a']) });
});

test('however often another program writes, the store keeps none of the boards in between', () => {
  const folder = storeFolder();
  const store = folder.open();
  store.save({ value: board(['a']) });
  let base: SaveBase = { baseGen: 1 };
  for (let gen = 2; gen < 9; gen++) {
    folder.putBoth(BOARD, gen, board([`a=draft ${gen}`]));
    // `news` tells the page of each draft, and the next base follows it.
    base = { baseGen: gen, baseHash: store.news(base)?.hash };
  }
  expect(store.save({ ...base, value: board(['a=ours']) }).ok).toBe(true);
  // The fourth argument is what the page has. Of the seven drafts, 2 to 8, just the latest
  // remains, since it covers the earlier ones.
  expect(vi.mocked(descend).mock.lastCall?.[3]?.versions).toHaveLength(1);
});
