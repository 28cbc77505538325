/*
 * Tests page storage over a keeper in memory that can be made to fail at will.
 */
import { expect, test } from 'vitest';
import { createStorage } from './storage.ts';

test('what the disk refuses changes nothing, and fails as in any browser whose storage is full', () => {
  const disk = { isFull: false };
  const storage = createStorage({
    read: () => [['draft', 'old']],
    change() {
      if (disk.isFull) throw new Error('ENOSPC: no space left on device');
    },
  });
  disk.isFull = true;
  const writes = [() => storage.setItem('draft', 'new'), () => storage.removeItem('draft'), () => storage.clear()];
  // Each write fails before its change is noted in the copy, so 'old' is still there afterwards.
  for (const write of writes) expect(write).toThrow(expect.objectContaining({ name: 'QuotaExceededError' }));
  expect(storage.getItem('draft')).toBe('old');
  disk.isFull = false;
  storage.setItem('draft', 'new');
  expect(storage.getItem('draft')).toBe('new');
});

test('after a change that was cut short, nobody says what the disk has', () => {
  const told: (string | undefined)[] = [];
  const page = { isStopped: false };
  const storage = createStorage({
    read: () => [['board', 'old']],
    change(_, known) {
      // Recorded before the throw, so the interrupted write counts as well.
      told.push(known);
      if (page.isStopped) throw new Error('stopped');
    },
  });
  storage.setItem('board', 'new');
  page.isStopped = true;
  expect(() => storage.setItem('board', 'newer')).toThrow();
  page.isStopped = false;
  storage.setItem('board', 'newest');
  // The second write throws after the keeper was called, so the disk may hold 'new' or 'newer'.
  // From then on the storage passes no known value.
  expect(told).toEqual(['old', 'new', undefined]);
});
