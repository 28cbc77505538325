import { expect, test } from 'vitest';
import { memoryChat } from '../../test/chat-host.ts';
import { sha256Hex } from '../base/main/hash.ts';
import { chainDedupeDirectives } from './chain.ts';
import { addToContinuation } from './pending-continuation.ts';

const KEY = sha256Hex('close_panel');
const numbered = (count: number) => Array.from({ length: count }, (_none, at) => `n${at}`);

test('a chat gathers what it did over several cuts, within its limits', () => {
  const { host } = memoryChat();
  addToContinuation(host, ['A', 'B', 'C'], [KEY]);
  addToContinuation(host, ['B', 'x'.repeat(300), 'x'.repeat(250)], []);
  expect(host.pendingContinuation()).toEqual({ acts: ['A', 'C', 'B', 'x'.repeat(200)], dirs: [KEY] });

  addToContinuation(host, numbered(21), numbered(61).map(sha256Hex));
  expect(host.pendingContinuation()).toEqual({
    acts: ['C', 'B', 'x'.repeat(200), ...numbered(21)],
    dirs: numbered(61).slice(1).map(sha256Hex),
  });
});

test('a credential is never stored, not even again, and its directive is still not repeated', () => {
  const payload = '{"value":"s3cret"}';
  const identity = `vault_set|${payload}`;
  const fresh = memoryChat().host;
  const old = memoryChat().host;
  old.setPendingContinuation({ acts: [], dirs: [identity] });
  addToContinuation(fresh, [], [identity]);
  addToContinuation(old, []);
  for (const host of [fresh, old]) {
    const _contDirs = host.pendingContinuation()?.dirs;
    expect(_contDirs).toEqual([sha256Hex(identity)]);
    expect(chainDedupeDirectives(`@@ZUV:vault_set:${btoa(payload)}@@`, { _contDirs })).toBe('');
  }
});
