/*
 * Checks how a folder's path becomes a slug, and which name a skill gets as more and more names
 * are taken.
 */
import { expect, test } from 'vitest';
import { nombreLibre, slugDe } from './names.ts';

test.each([
  ['/code/My App 2', 'my-app-2'],
  ['/code/__Año (nuevo)__/', 'a-o-nuevo'],
  ['/code/日本', 'espacio'],
  [`/${'ab'.repeat(30)}`, 'ab'.repeat(20)],
])('the slug of %s is %s', (folder, slug) => expect(slugDe(folder)).toBe(slug));

test('a skill takes the first free name: with the slug, numbered up to 99, then with the time', () => {
  const taken = new Set<string>();
  // Each name found is taken in the next round, so index 0 has no number, index 98 has 99, and the
  // last round falls back to the time.
  for (let time = 0; time < 100; time++) taken.add(nombreLibre('pdf', 'app', 1e12, (name) => taken.has(name)));
  const names = [...taken];
  expect([names.length, names[0], names[1], names[98], names[99]]).toEqual([
    100,
    'pdf-app',
    'pdf-app-2',
    'pdf-app-99',
    `pdf-app-${(1e12).toString(36)}`,
  ]);
});
