import { expect, it } from 'vitest';
import { claudeDisplayName } from './names.ts';

it.each([
  ['claude-fable-5-1', 'Fable 5.1'],
  ['claude-opus-5', 'Opus 5'],
  ['claude-haiku-4-5-20251001[1m]', 'Haiku 4.5'],
  ['gpt-5.5', 'Claude'],
  [undefined, 'Claude'],
])('names %s "%s"', (model, name) => {
  expect(claudeDisplayName(model)).toBe(name);
});
