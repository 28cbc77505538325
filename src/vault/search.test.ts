/*
 * Checks how names get a type, what a search finds and how entries are grouped.
 */
import { expect, test } from 'vitest';
import { vaultEntry as entry } from '../../test/vault-entry.ts';
import { byProject, entriesFor, vaultType } from './search.ts';

// The first two of these fit several rules, and the earlier rule wins. "Abducción" contains "bd",
// but not as a word.
test.each([
  ['Servidor: id_rsa', 'SSH / private keys'],
  ['web.key', 'SSH / private keys'],
  ['Token de la API key', 'API keys'],
  ['Token de acceso', 'Tokens'],
  ['root@10.0.0.1', 'Server / SSH logins'],
  ['BD de pruebas', 'Databases'],
  ['HMAC', 'Secrets'],
  ['Contraseña del correo', 'Passwords / accounts'],
  ['Abducción', 'Other'],
])('%s is one of "%s"', (name, type) => {
  expect(vaultType(name)).toBe(type);
});

/**
 * "web" and "Web" differ only in case: one search finds both, yet they stay two groups.
 */
const ENTRIES = [entry('web', 'Token'), entry('Web', 'Cañón'), entry('web', 'Árbol')];

// "tokens" is found through the type, not the name.
test.each<[string, string[]]>([
  ['', ['Token', 'Cañón', 'Árbol']],
  [' ARBÓL ', ['Árbol']],
  ['canon', ['Cañón']],
  ['tokens', ['Token']],
  ['web', ['Token', 'Cañón', 'Árbol']],
  ['nada', []],
])('The search for "%s" finds %j', (query, names) => {
  expect(entriesFor(query, ENTRIES).map(({ name }) => name)).toEqual(names);
});

// "W" sorts before "w".
test('Entries stand below their project, in their own order', () => {
  expect(byProject(ENTRIES).map(([project, entries]) => [project, entries.map(({ name }) => name)])).toEqual([
    ['Web', ['Cañón']],
    ['web', ['Token', 'Árbol']],
  ]);
});
