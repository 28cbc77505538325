import { expect, test } from 'vitest';
import { lightConv } from './index-entry.ts';
import { mergeConv, withMeta } from './merge.ts';
import type { Conversation } from './records.ts';
import { fieldsToSave } from './stored-fields.ts';

const PLAN = { titulo: 'Fichas', hechos: 3, total: 20, cuenta: 20, nota: '', origen: '', abierto: true, at: 1 };

/** A new chat as a save writes it: the order of its keys is part of the file. */
const STORED: Conversation = {
  id: 'c1',
  title: 'Plan',
  titleCustom: true,
  updatedAt: 5,
  folder: '/a',
  model: 'own',
  sharedClone: true,
  pendingContinue: 1,
  userStopped: 1,
  waitingForUser: true,
  pendingActs: ['ls'],
  pendingDirs: ['key'],
  planLargo: { ...PLAN, sinAvance: 0, sinAccion: 0, pedidoDicho: 0 },
  stuckRestarts: 2,
  stuckJudged: 1,
  stuckTold: true,
  lastModels: ['Opus'],
  lastSummary: 'Hecho',
  lastError: 'error',
  state: 'errored',
};

test('a chat comes back from the page just as it was stored', () => {
  const entry = lightConv(STORED);
  const patch = { id: 'c1', ...Object.fromEntries(fieldsToSave(entry)) };
  expect(JSON.stringify(mergeConv(undefined, patch))).toBe(JSON.stringify(STORED));
  expect(withMeta(STORED, entry)).toBe(STORED);
});

test('a page that has not heard that a chat is shared, or no longer is, changes nothing of that by its saves', () => {
  const shared = { ...STORED, share: { shareId: 's1' } };
  for (const [stored, seen] of [
    [shared, STORED],
    [STORED, shared],
  ] as const) {
    const entry = lightConv(seen);
    const saved = mergeConv(stored, { id: 'c1', ...Object.fromEntries(fieldsToSave(entry)) });
    expect([saved.share, withMeta(stored, entry).share]).toEqual([stored.share, stored.share]);
  }
  expect(lightConv(shared).share).toEqual(shared.share);
});

test.each<[unknown, object | undefined]>([
  ['s1', undefined],
  [{ shareId: 7 }, undefined],
  [
    { shareId: 's1', account: 7, ended: 1 },
    { shareId: 's1', ended: true },
  ],
])('a mark that was edited by hand hides no share and breaks nothing: %j', (share, shown) => {
  expect(lightConv({ ...STORED, share } as Conversation).share).toEqual(shown);
});
