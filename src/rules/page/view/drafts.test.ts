/*
 * Checks which drafts reach page storage when they exceed its share of 4 MiB, while `draftOf`
 * still finds the rest in memory.
 */
import { expect, test } from 'vitest';
import { memoryStorage } from '../../../../test/runner.ts';
import { MiB } from '../../../base/sizes.ts';
import { outside } from '../list.ts';
import { draftOf, keepDraft } from './drafts.ts';

test('a huge draft takes the room of no other feature, nor that of the drafts before it', () => {
  const storage = memoryStorage();
  Object.assign(outside, { storage });
  const stored = () => Object.keys(JSON.parse(storage.getItem('editorDrafts') ?? '{}'));
  const draft = (size: number) => ({ now: ['x'.repeat(size)], before: [''] });
  keepDraft('small', draft(1));
  keepDraft('huge', draft(5 * MiB));
  expect([stored(), draftOf('huge')]).toEqual([['small'], draft(5 * MiB)]);
  keepDraft('large', draft(3 * MiB));
  keepDraft('latest', draft(2 * MiB));
  // Room goes to the latest first: 2 MiB fit, the 3 and 5 MiB drafts exceed what is left, and the
  // single character still fits.
  expect(stored()).toEqual(['small', 'latest']);
  for (const id of ['small', 'huge', 'large', 'latest']) keepDraft(id);
  expect(storage.getItem('editorDrafts')).toBeNull();
});
