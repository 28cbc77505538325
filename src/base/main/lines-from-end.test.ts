import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createWorld } from '../../../test/world.ts';
import { KiB } from '../sizes.ts';
import { type LineSearch, linesFromEnd } from './lines-from-end.ts';

async function search(text: string, options: LineSearch): Promise<string[]> {
  const file = join(createWorld().folder, 'log');
  fs.writeFileSync(file, text);
  const found: string[] = [];
  for await (const line of linesFromEnd(fs, file, options)) found.push(line);
  return found;
}

test('lines come back whole and last first, wherever the pieces cut a word or a character', async () => {
  const lines = [0, 1, 256 * KiB - 7, 3, 700 * KiB, 256 * KiB].map((size, n) => `${'€'.repeat(size / 3)}word${n}`);
  const found = await search(`${lines.join('\nother\n\n')}\n`, { words: ['word'] });
  expect(found.map((line) => lines.indexOf(line))).toEqual([5, 4, 3, 2, 1, 0]);
});

test.each([
  [13, ['a word', 'b word']],
  [12, ['a word']],
  [3, []],
])('a reach of %i bytes leaves out the line that it cuts', async (reach, expected) => {
  expect(await search('b word\na word', { words: ['word'], reach })).toEqual(expected);
});

test('a line too long to hold is passed over, unless its beginning is wanted', async () => {
  const options = { words: ['word'], longest: KiB };
  const flood = 'x'.repeat(2000 * KiB);
  expect(await search(`word\n${flood}\n`, options)).toEqual(['word']);
  await expect(search(`word\nword ${flood}\n`, options)).rejects.toThrow('too long');
  await expect(search(`word ${flood}`, options)).rejects.toThrow('too long');
});
