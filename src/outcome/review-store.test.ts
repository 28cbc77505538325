import { expect, test } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { createReviewStore } from './review-store.ts';

function open(texts: Record<string, string> = {}) {
  const disk = { texts, writes: 0, full: false };
  const storage = {
    getItem: (key: string) => texts[key] ?? null,
    setItem(key: string, value: string) {
      if (disk.full) throw new Error('full');
      disk.writes++;
      texts[key] = value;
    },
  } as KeyValueStorage;
  const clock = manualClock(1000);
  const store = createReviewStore({ storage, clock });
  store.loadReviews();
  return { ...store, disk, clock };
}

const reply = (appRk?: string): ChatMessage => ({ role: 'assistant', content: '', appRk });

test('keys of one moment differ, and name their chat', () => {
  const { nuevaClaveLinea } = open();
  expect(nuevaClaveLinea('c1')).toMatch(/^c1\|rs-1-[0-9a-z]{4}$/);
  expect(nuevaClaveLinea('')).toMatch(/^\|rs-2-[0-9a-z]{4}$/);
});

test('storage drops the oldest of more than 20,000 reviews; memory keeps them', () => {
  const first = open({ reviewedLines: JSON.stringify(Array.from({ length: 20_000 }, (_, n) => `k${n}`)) });
  first.setReviewed(['new '], true);
  expect(['k0', 'k1', ' new'].map(first.isReviewed)).toEqual([true, true, true]);
  expect(['k0', 'k1', ' new'].map(open(first.disk.texts).isReviewed)).toEqual([false, true, true]);
});

test('a chat is green since it first turned so, until it turns orange', async () => {
  const { setConvConfirmed, clock, disk } = open();
  setConvConfirmed('__proto__', true);
  await clock.advance(5);
  setConvConfirmed('__proto__', true);
  setConvConfirmed('', true);
  expect([...open(disk.texts).CONVCONFIRMAT]).toEqual([['__proto__', 1000]]);
  setConvConfirmed('__proto__', false);
  expect(disk.texts).toEqual({ convConfirm: '{"__proto__":false}', convConfirmAt: '{}' });
});

test('unreadable storage starts empty, and a refused write is made up for by the next change', () => {
  const store = open({ reviewedLines: '{', convConfirm: '[true]', convLastRk: '{"c1":5}' });
  expect([store.REVIEWED.size, store.CONVCONFIRM.size, store.CONVLASTRK.size]).toEqual([0, 0, 0]);
  store.disk.full = true;
  store.setReviewed(['a'], true);
  store.disk.full = false;
  store.setReviewed(['b'], true);
  expect(store.disk.texts.reviewedLines).toBe('["a","b"]');
});

test('what every save calls writes only a change', () => {
  const { setConvLastRk, forgetChatLines, carryDoneLines, disk } = open({
    convLastRk: '{"c1":"c1|a"}',
    convConfirm: '{"c1":true}',
    convConfirmAt: '{"c1":5}',
  });
  setConvLastRk('c1', 'c1|a');
  setConvLastRk('c1', '');
  forgetChatLines('c2');
  carryDoneLines([reply()], { id: 'c2', lastSummary: 'x' }, 'c3');
  expect(disk.writes).toBe(0);
  forgetChatLines('c1');
  expect(disk.texts).toEqual({ convLastRk: '{}', convConfirm: '{}', convConfirmAt: '{}' });
});

test.each([
  ['that of the source', '{"c1":false}', false],
  ['that of its newest line, when the source has none', '{}', true],
])('a copy gets keys of its own in the same colours, and as its state %s', (_, convConfirm, state) => {
  const store = open({ convConfirm, reviewedLines: '["c1|b","c1|Hecho","c10|a"]' });
  const copy = [reply('c10|a'), reply('c1|a'), reply('c1|b'), reply()];
  store.carryDoneLines(copy, { id: 'c1', lastSummary: 'Hecho' }, 'c2');
  expect(copy.map(({ appRk }) => appRk)).toEqual(['c10|a', 'c2|a', 'c2|b', undefined]);
  const stored = open(store.disk.texts);
  expect([...stored.REVIEWED].slice(3)).toEqual(['c2|b', 'c2|Hecho']);
  expect([stored.CONVLASTRK.get('c2'), stored.CONVCONFIRM.get('c2')]).toEqual(['c2|b', state]);
});
