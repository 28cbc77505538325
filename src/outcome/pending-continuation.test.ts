import { expect, test } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import { sha256Hex } from '../base/main/hash.ts';
import type { Conversation } from '../conversations/records.ts';
import { createStorage } from '../shell/page/storage.ts';
import { chainDedupeDirectives } from './chain.ts';
import { loadZuvPendingContinue, setPendingContinue, setZuvPendingContinue } from './pending-continuation.ts';

const KEY = sha256Hex('close_panel');
const numbered = (count: number) => Array.from({ length: count }, (_none, at) => `n${at}`);

function manager(stored?: string, change = () => {}) {
  const storage = createStorage({ read: () => (stored ? [['zuvPendingContinue', stored]] : []), change });
  const state = { ZUV_PENDING_CONT: loadZuvPendingContinue(storage) };
  return { storage, state, context: { storage, clock: manualClock(5) } };
}

test("a chat's record gathers actions over several cuts, within its limits", () => {
  const entry: Conversation = { id: 'c' };
  setPendingContinue(entry, true);
  expect(entry).toStrictEqual({ id: 'c', pendingContinue: 1 });

  setPendingContinue(entry, true, ['A', 'B', 'C'], [KEY]);
  setPendingContinue(entry, true, ['B', 'x'.repeat(300), 'x'.repeat(250)], []);
  expect(entry).toMatchObject({ pendingActs: ['A', 'C', 'B', 'x'.repeat(200)], pendingDirs: [KEY] });

  setPendingContinue(entry, true, numbered(21), numbered(61).map(sha256Hex));
  expect(entry.pendingActs).toEqual(['C', 'B', 'x'.repeat(200), ...numbered(21)]);
  expect(entry.pendingDirs).toEqual(numbered(61).slice(1).map(sha256Hex));

  setPendingContinue(entry, false);
  expect(entry).toStrictEqual({ id: 'c' });
});

test('a credential is never stored, not even again, and its directive is still not repeated', () => {
  const payload = '{"value":"s3cret"}';
  const identity = `vault_set|${payload}`;
  const entries: Conversation[] = [{ id: 'new' }, { id: 'old', pendingDirs: [identity] }];
  setPendingContinue(entries[0], true, [], [identity]);
  setPendingContinue(entries[1], true);
  const { storage, state, context } = manager(JSON.stringify({ at: 1, acts: [], dirs: [identity] }));
  setZuvPendingContinue(context, state, true);

  for (const _contDirs of [...entries.map((entry) => entry.pendingDirs), loadZuvPendingContinue(storage)?.dirs]) {
    expect(_contDirs).toEqual([sha256Hex(identity)]);
    expect(chainDedupeDirectives(`@@ZUV:vault_set:${btoa(payload)}@@`, { _contDirs })).toBe('');
  }
});

test("the manager's record survives a restart until it is ended", () => {
  const { storage, state, context } = manager();
  setZuvPendingContinue(context, state, true, ['A', 'B'], [KEY]);
  setZuvPendingContinue(context, state, true, ['B', 'C'], []);
  expect(loadZuvPendingContinue(storage)).toEqual({ at: 5, acts: ['A', 'B', 'C'], dirs: [KEY] });
  setZuvPendingContinue(context, state, false);
  expect([state.ZUV_PENDING_CONT, storage.length]).toEqual([null, 0]);
});

test('a damaged record is read as far as it goes, and a full storage stops nothing', () => {
  expect(manager('{"at":').state.ZUV_PENDING_CONT).toBeNull();
  const { state, context } = manager('{"acts":["A",7],"dirs":"x"}', () => {
    throw new Error('full');
  });
  setZuvPendingContinue(context, state, true, ['B']);
  expect(state.ZUV_PENDING_CONT).toEqual({ at: 5, acts: ['A', 'B'], dirs: [] });
});
