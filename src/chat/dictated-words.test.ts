import { expect, test } from 'vitest';
import { wordsAfter } from './dictated-words.ts';

test.each([
  ['', 'hola mundo', 'hola mundo'],
  ['hola', 'hola mundo', ' mundo'],
  ['hola mundo', 'hola', ''],
  ['ola que tal', 'Hola, ¿qué tal? Bien', ' Bien'],
  ['hola mun', 'hola mundo entero', ' mundo entero'],
  ['no', 'no no no', ' no no'],
  ['hola', 'otra cosa hola', 'otra cosa hola'],
])('after %j, the result %j adds %j', (earlier, result, added) => {
  expect(wordsAfter(earlier, result)).toBe(added);
});
