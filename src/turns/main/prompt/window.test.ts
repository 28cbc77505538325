import { expect, test } from 'vitest';
import { historyOf } from '../../../../test/turns.ts';
import { createWindows } from './window.ts';

/** Messages that count 10,000 each and begin with their place. */
const longHistory = (length: number) => historyOf(...Array.from({ length }, (_, at) => `${at} `.padEnd(9988, '.')));

const startOf = (window: { content: string }[]) => Number.parseInt(window[0]?.content ?? '', 10);

test('a growing chat keeps its start until the window has stretched by a quarter', () => {
  const windowOf = createWindows();
  const starts = [12, 13, 14, 19, 20, 21].map((length) => startOf(windowOf('chat', longHistory(length))));
  expect(starts).toEqual([0, 4, 4, 4, 11, 11]);
  expect(startOf(windowOf(undefined, longHistory(21)))).toBe(9);
});

test('a history that fits again forgets its start', () => {
  const windowOf = createWindows();
  windowOf('chat', longHistory(13));
  expect(windowOf('chat', longHistory(12))).toHaveLength(12);
  expect(startOf(windowOf('chat', longHistory(14)))).toBe(5);
});

test('the newest twin of the start takes its place, unless their ids tell them apart', () => {
  const lengthAfterTwin = (withIds: boolean) => {
    const windowOf = createWindows();
    const messages = longHistory(15).map((message, at, all) => ({
      ...message,
      ...(at === 12 && all[4]),
      ...(withIds && { _mid: `m${at}` }),
    }));
    windowOf('chat', messages.slice(0, 13));
    return windowOf('chat', messages).length;
  };
  expect([lengthAfterTwin(false), lengthAfterTwin(true)]).toEqual([3, 11]);
});

test('the newest message is sent however large it is', () => {
  const windowOf = createWindows();
  const messages = historyOf('a', 'b', 'c'.repeat(200_000));
  expect([windowOf('chat', messages), windowOf('chat', messages)]).toEqual([messages.slice(2), messages.slice(2)]);
  expect(windowOf('chat', [])).toEqual([]);
});

test('an open task that lies further back takes its room from the window, which keeps at least half', () => {
  const windowOf = createWindows();
  const lengthBeside = (openTask: number) => {
    const messages = [{ role: 'user', content: 'x'.repeat(openTask - 12) } as const, ...longHistory(30)];
    return windowOf(undefined, messages, messages.slice(0, 1)).length;
  };
  expect([10_000, 30_000, 60_000, 500_000].map(lengthBeside)).toEqual([11, 9, 6, 6]);
});

test('only the starts of the last 500 chats are kept', () => {
  const windowOf = createWindows();
  const [before, after] = [longHistory(13), longHistory(14)];
  for (let chat = 0; chat <= 500; chat++) windowOf(`chat${chat}`, before);
  expect([startOf(windowOf('chat1', after)), startOf(windowOf('chat0', after))]).toEqual([4, 5]);
});
