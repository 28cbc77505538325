import { expect, test } from 'vitest';
import { MiB } from '../../base/sizes.ts';
import { providerFailureMessage, sanitizeProviderDiagnostic } from './diagnostic.ts';

test.each<[unknown, string]>([
  ['\x1b[1;31m failed\n\tbadly \x1b[0m', 'failed badly'],
  ['sent BEARER\n a.b~c+d/e=f-g, twice', 'sent Bearer [redacted], twice'],
  [
    'XAI_API_KEY = abc;Refresh Token: d,clientsecret=e',
    'XAI_API_KEY=[redacted];Refresh Token=[redacted],clientsecret=[redacted]',
  ],
  [`${'a'.repeat(39)} ${'a-'.repeat(20)}`, `${'a'.repeat(39)} [redacted]`],
  ['in /Users/ana/x.txt, /var/folders/b and /usr/bin', 'in [local path], [local path] and /usr/bin'],
  [`${'x '.repeat(245)}${'t'.repeat(40)} more`, `${'x '.repeat(245)}[redacted]`],
  [null, ''],
  [{ toString: 1 }, ''],
])('masks %j', (said, shown) => {
  expect(sanitizeProviderDiagnostic(said)).toBe(shown);
});

test.each(['a', 'a-', ' ', '\x1b[0', 'bearer ', 'api key ', '/tmp/'])('gets through a megabyte of %j', (piece) => {
  expect(sanitizeProviderDiagnostic(piece.repeat(MiB / piece.length)).length).toBeLessThanOrEqual(500);
});

test('reads only the head of a flood, without showing the token at which it stops', () => {
  const flood = `${'x'.repeat(MiB - 20)} ${'t'.repeat(40)}${' api_key=x'.repeat(MiB)}`;
  expect(sanitizeProviderDiagnostic(flood)).toBe('[redacted]');
});

test('a failure is worded with its masked reason, or says that it has none', () => {
  expect(providerFailureMessage({ message: '', result: 'bad api_key=abc' }, 'Grok')).toBe(
    'Grok: bad api_key=[redacted]',
  );
  expect(providerFailureMessage(undefined)).toBe(
    'AI provider stopped without returning a reason. Please retry; Telvano will preserve the unfinished task.',
  );
});
