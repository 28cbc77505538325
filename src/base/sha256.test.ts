import { expect, test } from 'vitest';
import { sha256Hex } from './main/hash.ts';
import { sha256OfText } from './sha256.ts';

test("agrees with the platform's digest on both sides of every block's end, and beyond ASCII", () => {
  const texts = Array.from({ length: 200 }, (_none, length) => 'abcdefg'.repeat(30).slice(0, length));
  texts.push('ñ€𠮷\u0000\ud800', 'é'.repeat(100_000));
  expect(texts.map(sha256OfText)).toEqual(texts.map(sha256Hex));
});
