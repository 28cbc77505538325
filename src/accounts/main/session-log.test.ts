import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { anotaDiagSesion } from './session-log.ts';

const logOf = ({ profile }: { profile: string }) => join(profile, 'sesion-diag.log');

test('a record becomes one private line behind its time', () => {
  const context = testContext();
  anotaDiagSesion(context, { casa: 'codex', error: 'a\nb' });
  expect(readFileSync(logOf(context), 'utf8')).toBe(
    '{"t":"2026-01-01T00:00:00.000Z","casa":"codex","error":"a\\nb"}\n',
  );
  expect(statSync(logOf(context)).mode & 0o777).toBe(0o600);
});

test('a long log keeps the whole lines of its second half', () => {
  const context = testContext();
  const lines = Array.from({ length: 3000 }, (_, n) => `${JSON.stringify({ n, text: 'ñ'.repeat(40) })}\n`);
  writeFileSync(logOf(context), lines.join(''));
  anotaDiagSesion(context, { n: 3000 });
  const kept = readFileSync(logOf(context), 'utf8').trimEnd().split('\n');
  const numbers = kept.map((line) => JSON.parse(line).n);
  expect(numbers[0]).toBeCloseTo(1500, -2);
  expect(numbers.slice(-2)).toEqual([2999, 3000]);
});

test('a log that cannot be written fails nobody', () => {
  const context = testContext();
  mkdirSync(logOf(context));
  expect(() => anotaDiagSesion(context, { casa: 'claude' })).not.toThrow();
});
