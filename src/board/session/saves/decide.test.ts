/*
 * Checks the pure rules of saving as tables, without a store, a clock or a page. The first part
 * gives `decide` an answer, what was sent and what the page knows, and compares the whole
 * instruction that comes back. The second part runs the list of intents through the three
 * functions that say what a send is for when it is retried, overtakes another or is armed again.
 * Waits and warnings come from `waits` and `REASONS`, so changing their values does not break a
 * case, but changing which one is chosen does.
 */
import { describe, expect, test } from 'vitest';
import type { WriteIntent } from '../answer.ts';
import { decide, type Known, type Next, REASONS, type Sent, type StoreAnswer } from './decide.ts';
import { inherited, kbIntentoReintento, overtaking } from './intents.ts';
import { waits } from './waits.ts';

/**
 * Both documents have the same `docId`, so only `isOwn`, which compares references, tells this
 * page's work from another writer's.
 */
const mine = { boards: [], docId: 'ours', sent: 'by this page' };
const theirs = { boards: [], docId: 'ours' };
/**
 * The page rests on generation 5. In the cases below 6 is therefore newer, 5 the same and 3 older.
 */
const known: Known = { rev: 5, docId: 'ours', isOwn: (document) => document === mine };

const written = (gen: number) => ({ ok: true, gen, docId: 'ours', hash: 'h' });
/**
 * A `value` of null stands for a file that is gone. `more` is spread last and adds `externo` or
 * `meeting`.
 */
const conflict = (gen: number, value: object | null = theirs, more = {}) => ({
  ok: false,
  conflict: true,
  gen,
  value,
  ...more,
});
const external = { externo: true };
const later = { retryIn: waits.afterConflict };
/**
 * What a conflict on a retry leads to: a wait and a warning in place of `resend`, so two writers
 * cannot answer each other without a pause.
 */
const busy = { ...later, warning: REASONS.busy };

describe('the answer to a save', () => {
  // The last column overrides the usual send, which has base 5 and is no retry. With `baseGen: 4`
  // and a conflict at 5, the base differs from the known 5 and 5 is not above it, so a later save
  // has settled the matter.
  test.each<[string, object | null, Next, sent?: Partial<Sent>]>([
    ['none', null, {}],
    ['landed', written(6), { change: 'confirm', stillKnown: true }],
    ['landed, but a later save has too', written(5), { stillKnown: true }],
    ['no data root', { ok: false, pending: true }, { retryIn: waits.retry }],
    ['a conflict that a later save has settled', conflict(5), { ...later, stillKnown: true }, { baseGen: 4 }],
    ['a conflict with an earlier save of this page', conflict(6, mine), { change: 'moveOn', resend: true }],
    ['the same on the retry', conflict(6, mine), { change: 'moveOn', resend: true }, { retry: true }],
    ['another writer', conflict(6), { change: 'unite', resend: true }],
    ['another writer on the retry', conflict(6), { change: 'unite', ...busy }, { retry: true }],
    ['a newer file from outside', conflict(6, theirs, external), { change: 'adopt', resend: true }],
    ['other bytes of the same generation', conflict(5, theirs, external), { change: 'adopt', resend: true }],
    ['an older file from outside', conflict(3, theirs, external), { change: 'keepOlder', resend: true }],
    [
      'a file from outside that the page has looked for',
      conflict(6, theirs, external),
      { change: 'unite', resend: true },
      { isLook: true },
    ],
    [
      'an older file of a higher generation',
      conflict(6, theirs, { meeting: { isOlder: true } }),
      { change: 'keepOlder', resend: true },
    ],
    [
      'changes by a computer that saves less often',
      conflict(3, theirs, { meeting: { isOlder: false } }),
      { change: 'unite', resend: true },
    ],
    ['an older file', conflict(3), { change: 'keepOlder', resend: true }],
    ['the board of another folder', conflict(3, { boards: [], docId: 'x' }, external), { change: 'replace' }],
    ['a file that is gone', conflict(0, null, external), { change: 'moveOn', resend: true }],
    ['a file that is gone again', conflict(0, null, external), { change: 'moveOn', ...busy }, { retry: true }],
    [
      'a store that cannot be written',
      { ok: false, readOnly: true, why: 'EACCES' },
      { latch: true, retryIn: waits.readOnly, warning: 'EACCES' },
    ],
    [
      'a refused emptying',
      { ok: false, rejected: 'empty', gen: 5, value: theirs },
      { change: 'takeBack', warning: REASONS.emptied },
    ],
    ['too big', { ok: false, error: 'too-big' }, { warning: REASONS.tooBig }],
    ['malformed', { ok: false, error: 'invalid', gen: 5 }, { warning: REASONS.invalid }],
    ['a full disk', { ok: false, error: 'ENOSPC', gen: 5 }, { warning: 'ENOSPC', retryIn: waits.retry }],
  ])('%s', (_, answer, next, sent = {}) => {
    // The whole result is compared, so a case also fails when `decide` asks for something more
    // than the row lists.
    expect(decide(answer as StoreAnswer | null, { baseGen: 5, retry: false, ...sent }, known)).toEqual(next);
  });
});

describe('what a send is for', () => {
  // The order matters: the expected lists below are matched by position, so a new intent needs an
  // entry at the same place in each of them.
  const intents: WriteIntent[] = ['tick', 'delete', 'purge', 'undo', 'migrate', 'reset', 'retry', 'flush', 'restart'];

  test('when it is tried again later', () => {
    // An ordinary tick becomes null, and `delete` and `purge` become `retry`, since their leave is
    // given once. The others keep their name.
    const retried = [null, 'retry', 'retry', 'undo', 'migrate', 'reset', 'retry', 'flush', 'restart'];
    expect(intents.map(kbIntentoReintento)).toEqual(retried);
  });

  // Each row has ten results: first for a send without an intent, then for the nine in order.
  // Under 'undo' the third is 'delete', because a deletion goes ahead of whatever was due.
  test.each<[pending: WriteIntent | null, asSent: (WriteIntent | null)[]]>([
    [null, [null, ...intents]],
    ['undo', ['undo', 'undo', 'delete', 'undo', 'undo', 'undo', 'undo', 'undo', 'undo', 'undo']],
    [
      'migrate',
      ['migrate', 'migrate', 'delete', 'migrate', 'undo', 'migrate', 'migrate', 'migrate', 'migrate', 'migrate'],
    ],
    ['retry', [null, 'tick', 'delete', 'purge', 'undo', 'migrate', 'reset', 'retry', 'retry', 'retry']],
  ])('when it overtakes one that was due as %s', (pending, asSent) => {
    expect([null, ...intents].map((intent) => overtaking(pending, intent))).toEqual(asSent);
  });

  test('when an ordinary save comes while it waits', () => {
    // Nulls are filtered out, so the lists show just what an ordinary save passes on: `undo` only
    // while the board has no cards, `migrate` in both cases.
    const waiting = (hasCards: boolean) => intents.map((intent) => inherited(intent, hasCards)).filter(Boolean);
    expect([waiting(true), waiting(false)]).toEqual([['migrate'], ['undo', 'migrate']]);
  });
});
