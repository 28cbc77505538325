/*
 * Checks the order in which houses are shown and the order that a drop leaves.
 */
import { expect, test } from 'vitest';
import type { HouseId } from '../../catalog/catalog.ts';
import { orderAfterDrop, shownHouses } from './order.ts';

const ORDER: HouseId[] = ['claude', 'openai', 'gemini', 'grok'];

test('the active house comes first, and Gemini not at all', () => {
  expect(shownHouses(ORDER, 'grok')).toEqual(['grok', 'claude', 'openai']);
  expect(shownHouses(ORDER, undefined)).toEqual(['claude', 'openai', 'grok']);
});

test.each([
  ['grok', 'openai', 'upper', ['claude', 'grok', 'openai', 'gemini']],
  ['claude', 'openai', 'upper', ['claude', 'openai', 'gemini', 'grok']],
  ['claude', 'openai', 'lower', ['openai', 'claude', 'gemini', 'grok']],
  ['openai', 'grok', 'active', ['openai', 'claude', 'gemini', 'grok']],
] as const)('%s dropped on %s, %s', (dropped, on, place, order) => {
  // Positions count without the dropped house: taking out claude puts openai at 0, so the upper
  // half inserts at 0 and changes nothing, while the lower inserts at 1.
  expect(orderAfterDrop(ORDER, dropped, on, place)).toEqual(order);
});
