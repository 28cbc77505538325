/*
 * Runs `judgeRoot` over a table in which each row overrides a few fields of one healthy root, so
 * that a row shows just the evidence that turns the verdict.
 */
import { expect, test } from 'vitest';
import { judgeRoot, type RootEvidence } from './lost.ts';

/**
 * The id equals the last one seen, which settles the verdict before `holdsWork` is looked at. A
 * row must change the id or the folder to get trouble.
 */
const OWN: RootEvidence = { folder: 'there', id: 'a', holdsWork: true, lastId: 'a', lastIdWasHere: 'yes' };

// Fields that a row omits stay healthy: `{ id: 'b' }` keeps `lastIdWasHere: 'yes'` and is
// "replaced", while "no" or "unknown" clears it.
test.each<[string, Partial<RootEvidence>, ReturnType<typeof judgeRoot>]>([
  ['its own id', {}, undefined],
  ['no folder', { folder: 'absent', id: '', holdsWork: false }, 'missing'],
  ['no folder, and no id ever seen', { folder: 'absent', id: '', holdsWork: false, lastId: '' }, 'missing'],
  ['a folder that cannot be examined', { folder: 'unreachable', id: '', holdsWork: false }, 'unreachable'],
  ['an empty mount point', { id: '', holdsWork: false }, 'bare'],
  ['one from before the last place was kept', { id: '', holdsWork: false, lastIdWasHere: 'unknown' }, 'bare'],
  ['an old root with work and no id', { id: '' }, undefined],
  ['a folder set up for a first start', { id: '', holdsWork: false, lastId: '' }, undefined],
  ['a new folder in the pointer', { id: '', holdsWork: false, lastIdWasHere: 'no' }, undefined],
  ['another root in the pointer', { id: 'b', lastIdWasHere: 'no' }, undefined],
  ['another root at the same place', { id: 'b' }, 'replaced'],
  ['another root, the last place unknown', { id: 'b', lastIdWasHere: 'unknown' }, undefined],
])('%s', (_name, evidence, trouble) => {
  expect(judgeRoot({ ...OWN, ...evidence })).toBe(trouble);
});
