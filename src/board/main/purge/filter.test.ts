/*
 * Checks which snapshots the purge filter would let a write keep, and when it hands out a new
 * function. `survivors` runs the current filter over a fresh chat, so each look shows the full
 * effect of the board as it is then known. Saves through the page, boards from other programs, the
 * clock and unreadable files each change that knowledge in their own way.
 */
import * as realFs from 'node:fs';
import { expect, test, vi } from 'vitest';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { cardMessage, cardsIn, replaceBoard, startBoard } from '../../../../test/trash.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { BoardService } from '../index.ts';

/** The cards that a write would leave in a chat of k1, k2 and a task of both. */
async function survivors({ purgeFilter }: BoardService): Promise<string[]> {
  // Belongs to both cards through `_ownedCardIds` alone, so it falls once one of them is purged
  // and the other is no longer kept.
  const task = { ...cardMessage('task'), kbCard: undefined, _ownedCardIds: ['k1', 'k2'] };
  const chat = { id: 'c1', messages: [cardMessage('k1'), cardMessage('k2'), task] };
  const filter = await purgeFilter.current();
  filter?.(chat);
  return cardsIn(JSON.stringify(chat));
}

test('it stays the same function until it could empty more', async () => {
  const { service, save, clock } = startBoard();
  let last: unknown;
  async function look() {
    const before = last;
    last = await service.purgeFilter.current();
    return [last === before ? 'same' : 'other', ...(await survivors(service))].join(' ');
  }
  const purgadas = { k0: 1, k1: 1 };
  // Each row gives a board, whether the function stays the same and what it leaves. In the second
  // row k1 is newly purged and k2 is off the board, so k1 and the task go. In the third k2 is
  // back, which only spares more: the function stays, reads the new scope and leaves the task
  // alone.
  const steps = [
    [{ cards: ['k1'] }, 'same k1 k2 task'],
    [{ cards: ['k3'], purgadas }, 'other k2'],
    [{ cards: ['k3', 'k2'], purgadas }, 'same k2 task'],
    [{ cards: ['k3'], tombstones: { k2: clock.now() }, purgadas }, 'same k2 task'],
    [{ cards: ['k3'], purgadas }, 'other k2'],
    [{ cards: ['k3', 'k1'], purgadas }, 'same k1 k2 task'],
    [{ cards: ['k3'], tombstones: { k1: clock.now() } }, 'same k1 k2 task'],
  ] as const;
  for (const [state, expected] of steps) {
    await save({ ...state, cards: [...state.cards] });
    expect(await look(), JSON.stringify(state)).toBe(expected);
  }
  // The tombstone of k1 runs out and no longer keeps it. The last board does not name k1 as
  // purged, but the register still remembers it, so the filter can empty more and is replaced.
  clock.setNow(clock.now() + 48 * HOUR);
  expect(await look()).toBe('other k2');
});

test('a card is filtered from its pass on, before the page records it, unless the clock is set back', async () => {
  const { service, save, invoke, clock } = startBoard();
  await save({ cards: ['k2'], tombstones: { k1: clock.now() - 48 * HOUR }, purgadas: { k0: 1 } });
  // An expired tombstone is not enough: until a pass has dealt with k1, its snapshot stays.
  expect(await survivors(service)).toEqual(['k1', 'k2', 'task']);
  await invoke('kb:purge');
  expect(await survivors(service)).toEqual(['k2', 'task']);
  // The tombstone is now 47 hours old, so k1 counts as kept again although its pass is done.
  clock.setNow(clock.now() - HOUR);
  expect(await survivors(service)).toEqual(['k1', 'k2', 'task']);
});

test('a board from another program is noticed at once through the watch', async () => {
  const { service, save, world } = startBoard();
  await save({ cards: ['k1', 'k2'] });
  // Nothing is purged yet, so there is no filter. This look also starts the waiting time before
  // the next unprompted one.
  expect(await service.purgeFilter.current()).toBeUndefined();
  replaceBoard(world, 9, { cards: ['k2'], purgadas: { k1: 1 } });
  // Waits in real time while the test clock stands still. The regular look therefore cannot come
  // due, and only the watch can bring the new board in.
  await vi.waitFor(async () => expect(await survivors(service)).toEqual(['k2', 'task']), 10_000);
});

test('without a watch it is noticed within a minute', async () => {
  const watch = () => {
    throw systemError('ENOSYS');
  };
  const { service, save, world, clock } = startBoard({ services: { fs: { ...realFs, watch } } });
  await save({ cards: ['k1', 'k2'] });
  await service.purgeFilter.current();
  replaceBoard(world, 9, { cards: ['k2'], purgadas: { k1: 1 } });
  // Without a watch nothing reports the change, and the last look was a moment ago, so the board
  // is not read again.
  expect(await service.purgeFilter.current()).toBeUndefined();
  await clock.advance(MINUTE);
  expect(await survivors(service)).toEqual(['k2', 'task']);
});

test('while the board cannot be read its newest reading holds, and a load is tried once a minute', async () => {
  let refuses = false;
  let operations = 0;
  const fs = watchedFs(() => {
    operations++;
    if (refuses) throw systemError('EIO');
  });
  const { service, save } = startBoard({ services: { fs } });
  await save({ purgadas: { k1: 1, k2: 1 } });
  expect(await survivors(service)).toEqual([]);
  await save({ cards: ['k2'], purgadas: { k1: 1 } });
  refuses = true;
  // The reading fails, but the board just saved is still in memory, with k2 alive and only k1 to
  // empty.
  expect(await survivors(service)).toEqual(['k2', 'task']);
  operations = 0;
  expect(await survivors(service)).toEqual(['k2', 'task']);
  // The clock has not moved since the failed load, so this look may not load again and works from
  // memory.
  expect(operations).toBe(0);
});
