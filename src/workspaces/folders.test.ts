import { expect, test } from 'vitest';
import { isInsideZuvRoot } from './folders.ts';

test.each([
  ['/a/Root/ws', '/a/Root', true],
  ['/a/Root/x/../..ws/', '/a//Root/', true],
  ['/a/Root', '/a/Root', false],
  ['/a/Root/', '/a/Root', false],
  ['/a/Root/.', '/a/Root', false],
  ['/a/Root/ws/..', '/a/Root', false],
  ['/a/Root/../x/y', '/a/Root', false],
  ['/a/Root-copia/ws', '/a/Root', false],
  ['a/Root/ws', '/a/Root', false],
  ['/a/Root/ws', '', false],
  [undefined, '/a/Root', false],
])('%s inside "%s": %s', (path, root, inside) => {
  expect(isInsideZuvRoot(path, root)).toBe(inside);
});
