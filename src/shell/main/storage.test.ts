/*
 * Runs the page storage on real files and checks what a later start reads back. Each `open()`
 * makes a new storage on the same profile, so reading through a second one shows what is on the
 * disk and not what the first holds in memory. Faults come from replacing single functions of
 * `fs`.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { createWorld } from '../../../test/world.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { isStorageChange, replayLog } from '../../base/main/storage-log.ts';
import { changesIn } from '../../base/text-changes.ts';
import { createPageStorage, type StorageLog, storageLogOf } from './storage.ts';
import { waits } from './waits.ts';

function setUp(log?: string) {
  const profile = createWorld().home;
  const file = storageLogOf(profile);
  if (log !== undefined) fs.writeFileSync(file, log);
  const clock = manualClock();
  const open = (faults: Partial<FileSystem> = {}) => createPageStorage({ fs: { ...fs, ...faults }, clock }, profile);
  const copies = () => fs.readdirSync(profile).filter((name) => name.includes('damaged'));
  return { file, clock, open, copies: () => copies().map((name) => fs.readFileSync(join(profile, name), 'utf8')) };
}

function refuse(code: string): never {
  throw Object.assign(new Error(code), { code });
}

test('every kind of change is in the file when it returns', () => {
  const { open } = setUp();
  const storage = open();
  storage.change(['old', '1']);
  storage.change([]);
  // JSON escapes the line break and the lone surrogate, so the change stays on one line and UTF-8
  // does not replace the half character.
  storage.change(['__proto__', 'two\nlines \ud83d']);
  storage.change(['gone', '1']);
  storage.change(['gone']);
  expect(open().read()).toEqual([['__proto__', 'two\nlines \ud83d']]);
});

test('a torn last line is dropped and does not spoil the next', () => {
  // The whole line has 10 characters but 11 bytes, because of the "é". A cut counted in characters
  // would take its line break away.
  const { open, copies } = setUp('["a","é"]\n["b","ha');
  open().change(['c', '3']);
  expect(Object.fromEntries(open().read())).toEqual({ a: 'é', c: '3' });
  expect(copies()).toEqual([]);
});

test.each([
  ['["a","1"]\n\0\0\0\n["b","2"]\n', { a: '1', b: '2' }],
  ['not a log at all', {}],
])('a damaged log gives what it can and is kept whole beside it: %j', (log, items) => {
  const { open, copies } = setUp(log);
  expect(Object.fromEntries(open().read())).toEqual(items);
  expect(copies()).toEqual([log]);
});

test('a log that cannot be read is only ever added to', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { open } = setUp('["precious","1"]\n');
  const writeFile = vi.fn();
  const storage = open({ readFileSync: () => refuse('EIO'), promises: { ...fs.promises, writeFile } });
  // Two of these three values are outdated, which would make a rewrite worthwhile. But it could
  // only write what was read, and "precious" would be lost.
  for (const letter of 'abc') storage.change(['big', letter.repeat(2 ** 20)]);
  expect(writeFile).not.toHaveBeenCalled();
  expect(Object.keys(Object.fromEntries(open().read()))).toEqual(['precious', 'big']);
});

test('the log shrinks, and keeps what changed while it was rewritten', async () => {
  const { open, file } = setUp();
  const storage = open();
  // About 1.1 MB in all. Nothing is awaited until the poll, so a rewrite in the background cannot
  // end before "late" is written.
  for (let i = 0; i < 110; i++) storage.change(['draft', `${i}`.padEnd(10_000)]);
  storage.change(['draft']);
  storage.change(['late', '1']);
  await expect.poll(() => fs.statSync(file).size, { timeout: 15_000 }).toBeLessThan(200_000);
  expect(open().read()).toEqual([['late', '1']]);
});

test('what a full disk refused is written once there is room', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { open, clock, copies } = setUp('["a","1"]\n["board","one, two"]\n');
  let full = true;
  const storage = open({
    appendFileSync(file, data) {
      // The start of a line gets in before the failure, so the later write has to deal with a torn
      // one.
      fs.appendFileSync(file, full ? data.slice(0, 4) : data);
      if (full) refuse('ENOSPC');
    },
  });
  storage.change(['b', '2']);
  storage.change(['a']);
  // Ranges run from a start up to an end, which is left out. "one, two" becomes "one, two, three",
  // then characters 0 to 5 and 10 to 15 of that give "one, three". The last edit keeps those 10
  // and adds "!".
  storage.edit('board', [[0, 8], ', three']);
  storage.edit('board', [
    [0, 5],
    [10, 15],
  ]);
  full = false;
  await clock.advance(waits.storageFlush);
  storage.edit('board', [[0, 10], '!']);
  expect(Object.fromEntries(open().read())).toEqual({ b: '2', board: 'one, three!' });
  expect(copies()).toEqual([]);
});

describe('a long value that is told by its changes', () => {
  const BOARD = 'a card, '.repeat(2 ** 16);

  function setUpBoard() {
    const world = setUp();
    world.open().change(['board', BOARD]);
    let text = BOARD;
    return {
      ...world,
      stored: () => [['board', text]],
      edit(storage: StorageLog, next: string) {
        // The ranges refer to `text`, so the storage must hold just that value when it is edited.
        storage.edit('board', changesIn(next, text, 1024));
        text = next;
      },
    };
  }

  test('takes little room, and is whole for each start and through each rewrite', async () => {
    const { open, file, stored, edit } = setUpBoard();
    for (let start = 0; start < 3; start++) {
      const storage = open();
      expect(storage.read()).toEqual(stored());
      for (let n = 0; n < 25; n++) edit(storage, `${BOARD}${start}, ${n}`);
    }
    // The board takes 524,288 bytes and the limit is 786,432. A second whole copy would break it,
    // so all 75 edits must fit in the rest.
    expect(fs.statSync(file).size).toBeLessThan(1.5 * BOARD.length);

    const storage = open();
    // Appending keeps the inode, so a new one shows that a rewritten file has taken the old one's
    // place.
    const identity = () => fs.statSync(file).ino;
    const first = identity();
    // Much is new in each of them, so the log is soon worth a rewrite.
    for (let n = 0; n < 40; n++) edit(storage, BOARD + `${n}, `.repeat(2 ** 14));
    await expect.poll(identity).not.toBe(first);
    edit(storage, `${BOARD}!`);
    expect(open().read()).toEqual(stored());
  });

  test('is there for an earlier version, which knows no edits, once the application has ended in order', () => {
    const { open, file, stored, edit } = setUpBoard();
    edit(open(), `${BOARD}, and what a kill has left`);
    const storage = open();
    storage.prepare();
    storage.flush();
    // Keeps only the lines that are plain changes, each with its line break. They must give the
    // whole board by themselves.
    const known = fs
      .readFileSync(file, 'utf8')
      .split(/(?<=\n)/)
      .filter((line) => isStorageChange(JSON.parse(line)));
    expect([...replayLog(Buffer.from(known.join(''))).items]).toEqual(stored());
    edit(storage, `${BOARD}!`);
    expect(open().read()).toEqual(stored());
  });

  test('stays as it was before a line that a power cut has lost', () => {
    const { open, file, copies, edit } = setUpBoard();
    const storage = open();
    for (let n = 1; n < 5; n++) edit(storage, `${BOARD}${n}`);
    const lines = fs.readFileSync(file, 'utf8').split('\n');
    const torn = lines.with(3, '\0'.repeat(100)).join('\n');
    fs.writeFileSync(file, torn);
    expect(open().read()).toEqual([['board', `${BOARD}2`]]);
    expect(copies()).toEqual([torn]);
  });
});
