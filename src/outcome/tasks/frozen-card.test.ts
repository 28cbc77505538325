import { expect, test } from 'vitest';
import { card } from '../../../test/tasks.ts';
import { freezeCard, isAsFrozen } from './frozen-card.ts';

test.each([
  ['nothing', {}, true],
  ['what no turn works by', { column: 'review', updatedAt: 9 }, true],
  ['its text', { content: 'otra cosa' }, false],
  ['its run', { executionId: 'e2' }, false],
  ['its agent', { agentConvId: 'c2' }, false],
  ['the turn that works on it', { runReqId: 'r2' }, false],
])('a frozen card is still the same after a change of %s', (_what, changes, isSame) => {
  const live = card('c1', { agentConvId: '', runReqId: 'r1' });
  const frozen = freezeCard(live, 'r1');
  Object.assign(live, changes);
  expect(isAsFrozen(live, frozen)).toBe(isSame);
  expect(isAsFrozen({ ...live }, frozen)).toBe(false);
});
