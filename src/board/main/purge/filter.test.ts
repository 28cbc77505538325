import * as realFs from 'node:fs';
import { expect, test, vi } from 'vitest';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { cardMessage, cardsIn, replaceBoard, startBoard } from '../../../../test/trash.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { BoardService } from '../index.ts';

/** The cards that a write would leave in a chat of k1, k2 and a task of both. */
function survivors({ purgeFilter }: BoardService): string[] {
  const task = { ...cardMessage('task'), kbCard: undefined, _ownedCardIds: ['k1', 'k2'] };
  const chat = { id: 'c1', messages: [cardMessage('k1'), cardMessage('k2'), task] };
  purgeFilter.current()?.(chat);
  return cardsIn(JSON.stringify(chat));
}

test('it stays the same function until it could empty more', () => {
  const { service, save, clock } = startBoard();
  let last: unknown;
  function look() {
    const before = last;
    last = service.purgeFilter.current();
    return [last === before ? 'same' : 'other', ...survivors(service)].join(' ');
  }
  const purgadas = { k0: 1, k1: 1 };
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
    save({ ...state, cards: [...state.cards] });
    expect(look(), JSON.stringify(state)).toBe(expected);
  }
  clock.setNow(clock.now() + 48 * HOUR);
  expect(look()).toBe('other k2');
});

test('a card is filtered from its pass on, before the page records it, unless the clock is set back', async () => {
  const { service, save, invoke, clock } = startBoard();
  save({ cards: ['k2'], tombstones: { k1: clock.now() - 48 * HOUR }, purgadas: { k0: 1 } });
  expect(survivors(service)).toEqual(['k1', 'k2', 'task']);
  await invoke('kb:purge');
  expect(survivors(service)).toEqual(['k2', 'task']);
  clock.setNow(clock.now() - HOUR);
  expect(survivors(service)).toEqual(['k1', 'k2', 'task']);
});

test('a board from another program is noticed at once through the watch', async () => {
  const { service, save, world } = startBoard();
  save({ cards: ['k1', 'k2'] });
  expect(service.purgeFilter.current()).toBeUndefined();
  replaceBoard(world, 9, { cards: ['k2'], purgadas: { k1: 1 } });
  await vi.waitFor(() => expect(survivors(service)).toEqual(['k2', 'task']), 10_000);
});

test('without a watch it is noticed within a minute', async () => {
  const watch = () => {
    throw systemError('ENOSYS');
  };
  const { service, save, world, clock } = startBoard({ services: { fs: { ...realFs, watch } } });
  save({ cards: ['k1', 'k2'] });
  service.purgeFilter.current();
  replaceBoard(world, 9, { cards: ['k2'], purgadas: { k1: 1 } });
  expect(service.purgeFilter.current()).toBeUndefined();
  await clock.advance(MINUTE);
  expect(survivors(service)).toEqual(['k2', 'task']);
});

test('while the board cannot be read its newest reading holds, and a load is tried once a minute', () => {
  let refuses = false;
  let operations = 0;
  const fs = watchedFs(() => {
    operations++;
    if (refuses) throw systemError('EIO');
  });
  const { service, save } = startBoard({ services: { fs } });
  save({ purgadas: { k1: 1, k2: 1 } });
  expect(survivors(service)).toEqual([]);
  save({ cards: ['k2'], purgadas: { k1: 1 } });
  refuses = true;
  expect(survivors(service)).toEqual(['k2', 'task']);
  operations = 0;
  expect(survivors(service)).toEqual(['k2', 'task']);
  expect(operations).toBe(0);
});
