/*
 * Checks how a growing dictation result is cut down to its new words and joined to the text before
 * it.
 */
import { expect, test } from 'vitest';
import { spacedAfter, wordsAfter } from './dictated-words.ts';

// Words are compared by place: in "otra cosa hola" the known "hola" stands third, not first, so
// the whole result is added.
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

test.each([
  ['', ' hola', 'hola'],
  ['a', 'hola', ' hola'],
  ['.', '¿qué tal?', ' ¿qué tal?'],
  [' ', 'hola', 'hola'],
  ['(', 'hola', 'hola'],
  ['a', ', y', ', y'],
  ['a', ' ', ''],
])('after the character %j, the text %j is written as %j', (before, text, written) => {
  expect(spacedAfter(before, text)).toBe(written);
});
