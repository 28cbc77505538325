/*
 * Checks which values count as a login that does not say where it is used: a login field followed
 * by a sign makes a value incomplete, and an address in one of several forms completes it.
 */
import { expect, test } from 'vitest';
import { isIncomplete } from './incomplete.ts';

// In 'zip: 28001' the letter before 'ip' keeps it from passing as an address.
test.each([
  ['user: ana\npassword: hunter2', true],
  ['CONTRASEÑA = hunter2', true],
  ['DB_USERNAME=ana', true],
  ['clave: hunter2\nzip: 28001', true],
  ['', false],
  ['hunter2', false],
  ['the password is on the desk: ask', false],
])('%j is incomplete: %s', (value, incomplete) => {
  expect(isIncomplete(value)).toBe(incomplete);
});

test.each([
  'Host: db',
  'localhost:5432',
  'DB_IP=db',
  'Dirección : oficina',
  '10.0.0.7',
  'https://intranet',
  'ssh\tbox',
  'sftp:box',
  'ana@example.com',
  'db-1.internal',
])('%j completes a login', (address) => {
  expect(isIncomplete(`user: ana\npassword: hunter2\n${address}`)).toBe(false);
});

test('a value of megabytes does not hang the patterns', () => {
  // Three million characters of near matches: a pattern that went back over them for each start
  // would run into the test's time limit.
  expect(isIncomplete(`${'pass'.repeat(500_000)} ${'@a'.repeat(500_000)} user:`)).toBe(true);
});
