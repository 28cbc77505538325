/*
 * Pins the order of versions, where parts compare as numbers, missing ones count as zero and
 * suffixes are ignored, and how a version is found in a line or refused.
 */
import { expect, test } from 'vitest';
import { comparaVersiones, publishedVersion, versionDeLinea } from './versions.ts';

test.each([
  ['1.2.10', '1.2.9', 1],
  ['1.2.3', '2.0.0', -1],
  ['1.2.3-beta', '1.2.3', 0],
  ['1.2', '1.2.0', 0],
])('%s against %s', (a, b, order) => expect(comparaVersiones(a, b)).toBe(order));

test('versions inside texts', () => {
  expect(versionDeLinea('grok 1.0.41 (0123456789ab)')).toBe('1.0.41');
  expect(versionDeLinea('grok')).toBe('');
  expect(publishedVersion(' 1.2.3-rc.1 today\n')).toBe('1.2.3-rc.1');
  expect(publishedVersion('1.2.3/../../evil')).toBeUndefined();
});
