import { expect, test } from 'vitest';
import type { Verdict } from '../../../outcome/reply-outcome.ts';
import { isSentBack, type RepairFacts } from './repair-gate.ts';

const wrong: Verdict = { ok: false, styleOnly: false, issues: ['claims code/file changes'] };
const promises: Verdict = { ...wrong, issues: ['promises future continuation instead of performing the work'] };
const unfinished: Verdict = { ...wrong, issues: ['counted work is incomplete', 'claims it ran'], _countPending: true };
const empty: Verdict = { ...wrong, _emptyOnly: true };

const facts: RepairFacts = {
  verdict: wrong,
  waitsOnUser: false,
  hasToolActions: false,
  hasAppActions: false,
  safeToReplay: undefined,
  repairs: 0,
  autoTurns: 0,
};
const acted = { hasToolActions: true, hasAppActions: true, safeToReplay: false } as const;

test.each<[what: string, Partial<RepairFacts>, isSentBack: boolean]>([
  ['counts', { verdict: { ok: true, styleOnly: false, issues: [] } }, false],
  ['is wrong, and nothing was done', {}, true],
  ['only breaks a rule of style', { verdict: { ...wrong, styleOnly: true } }, true],
  ['is wrong after its directives acted', { hasAppActions: true }, false],
  ['is wrong, and its turn may have acted', { safeToReplay: false }, false],
  ['is wrong for the third time', { repairs: 2 }, false],
  ['is wrong in the sixth automatic turn', { autoTurns: 6 }, false],
  ['is wrong while every task waits on the user', { waitsOnUser: true }, false],
  ['says nothing', { verdict: empty }, true],
  ['says nothing after real work', { verdict: empty, hasToolActions: true }, false],
  ['promises to go on after real work', { verdict: promises, ...acted }, true],
  [
    'promises to go on, among other faults',
    { verdict: { ...wrong, issues: [...promises.issues, 'x'] }, ...acted },
    false,
  ],
  ['leaves counted work after real work', { verdict: unfinished, ...acted }, true],
  ['leaves counted work, however long the chain', { verdict: unfinished, autoTurns: 6 }, true],
  ['leaves counted work for the third time', { verdict: unfinished, repairs: 2 }, false],
])('a reply that %s', (_what, given, expected) => {
  expect(isSentBack({ ...facts, ...given })).toBe(expected);
});
