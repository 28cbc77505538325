/*
 * Checks which directives `findReplays` holds back, given one earlier note in the history. Each
 * row changes a few fields of a base note that is settled and belongs to the same card, and lists
 * the expected hashes and unresolved names.
 */
import { expect, test } from 'vitest';
import type { DirectiveIntent } from '../../conversations/reply-fields.ts';
import { findReplays } from './replays.ts';

const CARD = { owner: 't1', cardId: 'x', executionId: 'e1', grouped: true };
const NOTE: DirectiveIntent = {
  requestId: 'r1',
  scopes: [CARD],
  names: ['vault_set', 'inject'],
  signatures: [
    { hash: 'h1', kind: 'vault_set' },
    { hash: 'h2', kind: 'inject' },
  ],
  settled: true,
};

/**
 * The warning sign marks a known failure, which may run again unless the same request is being
 * applied once more.
 */
const FAILED = { signatures: [{ hash: 'h1', kind: 'vault_set', outcome: '⚠ locked' }] };

/** What the reply repeats, as hashes, and the names that nobody can vouch for. */
test.each<[string, Partial<DirectiveIntent>, replayed: string[], unresolved: string[]]>([
  ['whose outcomes are known', {}, ['h1'], []],
  ['that was cut before its outcomes were known', { settled: undefined }, ['h1'], ['inject', 'vault_set']],
  ['whose delivery nobody confirmed', { deliveryUnconfirmed: true }, ['h1'], ['inject']],
  ['that is older than the hashes', { signatures: undefined }, ['h1', 'h3'], []],
  ['for several tasks, this one among them', { scopes: [{ ...CARD, owner: 't9' }, CARD] }, ['h1'], []],
  ['for an earlier run of the card', { scopes: [{ ...CARD, executionId: 'e0' }], settled: undefined }, [], []],
  ['for another task', { scopes: [{ ...CARD, owner: 't2' }], settled: undefined }, [], []],
  ['for a task without a name', { scopes: [{ ...CARD, owner: '' }], settled: undefined }, [], []],
  ['for nothing', { scopes: [], settled: undefined }, [], []],
  ['for nothing, applied once more', { requestId: 'r2', scopes: [] }, ['h1'], []],
  ['that failed', FAILED, [], []],
  ['that failed, applied once more', { ...FAILED, requestId: 'r2' }, ['h1'], []],
])('an earlier reply %s', (_name, changes, replayed, unresolved) => {
  // `h3` is in no signature, so it can match only by its name, when the note has no signatures.
  const directives = ['h1', 'h3'].map((hash) => ({ kind: 'vault_set', identity: '', hash }));
  const history = [{ role: 'assistant' as const, content: '', _directiveIntent: { ...NOTE, ...changes } }];
  // A nameless owner is put on both sides, to show that two such scopes still do not match.
  const scopes = changes.scopes?.some(({ owner }) => !owner) ? changes.scopes : [CARD];
  // The note is at place 0 and `since` is 1, so position never makes it the same work; request id
  // or scopes must.
  const found = findReplays(directives, { reqId: 'r2', scopes, chain: new Set(), since: 1 }, history);
  expect([[...found.replayed.keys()], [...found.unresolved]]).toEqual([replayed, unresolved]);
});
