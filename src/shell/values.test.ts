/*
 * Sends values through `encode` and `decode` and compares what comes out with what went in, then
 * checks what is dropped or refused on the way.
 */
import { expect, test } from 'vitest';
import { asEncoded, decode, encode } from './values.ts';

/**
 * `decode` answers an ArrayBuffer with the blob's whole buffer, so `slice` gives each blob one of
 * exactly its own size.
 */
function copy(value: unknown): unknown {
  const { text, blobs } = encode(value);
  return decode({ text, blobs: blobs.map((blob) => blob.slice()) });
}

test.each([
  ['undefined', undefined],
  ['numbers that JSON lacks', [Number.NaN, -0, 0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 1e21, 2n ** 70n]],
  ['dates', { at: new Date(1234), never: new Date(Number.NaN) }],
  ['missing values', { a: undefined, list: [undefined, null] }],
  ['texts that look like marks', ['', '\0', '\0u', '\0b0', '"\\u0000u', { '\0u': '\0s' }]],
  ['half a character', '\ud83d'],
  [
    'bytes among records',
    { files: [{ data: Uint8Array.of(1, 2) }, { data: new Uint8Array() }], raw: new ArrayBuffer(3) },
  ],
])('%s arrive as they left', (_, value) => {
  expect(copy(value)).toStrictEqual(value);
});

test('a value that was encoded before becomes a part of another', () => {
  // '\0u' is also the mark for undefined. It is written as '\0s\0u' and so stays a text.
  const inner = { text: '\0u', none: undefined };
  expect(copy({ ok: true, list: [asEncoded(encode(inner).text)] })).toStrictEqual({ ok: true, list: [inner] });
});

test('a view carries only its own part of a buffer', () => {
  expect(copy(Buffer.from('abcdef').subarray(2, 4))).toStrictEqual(Uint8Array.of(99, 100));
});

test('__proto__ keys are dropped and toJSON is never asked', () => {
  // `JSON.parse` makes `__proto__` an ordinary own key, which an object literal would not.
  const value = JSON.parse('{"__proto__": {"admin": true}, "inner": {"__proto__": 1, "a": 1}}');
  expect(Object.getOwnPropertyNames(copy(value))).toEqual(['inner']);
  expect(copy({ a: 1, toJSON: () => 'other' })).toEqual({ a: 1 });
});

test('what would arrive empty or never end is refused', () => {
  // The first branch passes the depth limit and throws before the second is tried.
  const cycle: unknown[] = [];
  cycle.push(cycle, cycle);
  for (const value of [cycle, { map: new Map([[1, 2]]) }, new Set([1])]) expect(() => encode(value)).toThrow(TypeError);
});
