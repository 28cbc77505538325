import { expect, test } from 'vitest';
import { normalizeProvider, providerForModel } from './providers.ts';

test.each([
  ['Claude-Opus-5', 'claude'],
  ['claudette', 'claude'],
  ['GROK:4', 'grok'],
  ['minimax:m2', 'minimax'],
  ['meta:muse', 'meta'],
  ['grok-4', 'codex'],
  ['', 'codex'],
  ['gemini:pro', ''],
  ['opencode:claude', ''],
])('the model "%s" is leased from "%s"', (model, provider) => {
  expect(providerForModel(model)).toBe(provider);
});

test('only a provider of the set has a normal name', () => {
  expect(normalizeProvider(' Kimi ')).toBe('kimi');
  for (const name of ['', 'gemini', 'claude&id=1', undefined]) {
    expect(() => normalizeProvider(name)).toThrow('unsupported_provider');
  }
});
