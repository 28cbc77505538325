/*
 * Sorts one mixed list for known, unknown and absent houses, and expects the remaining names in
 * their old order.
 */
import { expect, test } from 'vitest';
import { houseFirst } from './model-order.ts';

/**
 * The last name holds "opus" and "o1" inside longer words, so it belongs to no house.
 */
const NAMES = ['Grok 4', 'GPT-5', 'Sonnet 4', 'o3 mini', 'Claude Opus', 'Gemini Pro', 'Magnopus 4o1'];

// `constructor` would find an inherited member if the houses stood in a plain object.
test.each([
  ['claude', ['Sonnet 4', 'Claude Opus']],
  ['openai', ['GPT-5', 'o3 mini']],
  ['gemini', ['Gemini Pro']],
  ['constructor', []],
  [undefined, []],
])('the names of %s come first', (house, first: string[]) => {
  expect(houseFirst(NAMES, house)).toEqual([...first, ...NAMES.filter((name) => !first.includes(name))]);
});
