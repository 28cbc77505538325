/*
 * Checks, row by row, which level a house and model run for each of the five levels asked for,
 * weakest first.
 */
import { expect, test } from 'vitest';
import { levelForHouse, NIVELES_MAC3 } from './effort-levels.ts';

// "claude-haiku-4-50" must not fall under the rule for 4-5, and "gpt-minimal" is no mini model:
// both patterns end at a word boundary.
test.each([
  ['claude', 'claude-haiku-4-5-20251001', 'low medium high high high'],
  ['claude', 'claude-haiku-4-50', 'low medium high xhigh max'],
  ['anthropic', 'claude-opus-4-6', 'low medium high high max'],
  ['claude', 'claude-sonnet-4-6[1m]', 'low medium high high max'],
  ['claude', 'claude-opus-5', 'low medium high xhigh max'],
  ['codex', 'gpt-5.4-mini', 'medium medium high high high'],
  ['codex', 'gpt-minimal', 'low medium high xhigh xhigh'],
  ['muse', '', 'low medium high high high'],
  ['compat', 'minimax:m-mini', 'low medium high high high'],
  ['grok', 'claude-haiku-4-5', 'low medium high xhigh max'],
])('%s with the model "%s" runs the five levels as: %s', (house, model, levels) => {
  expect(NIVELES_MAC3.map((level) => levelForHouse(level, house, model)).join(' ')).toBe(levels);
});
