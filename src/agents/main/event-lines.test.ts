import { expect, it, vi } from 'vitest';
import type { Fields } from '../../base/json.ts';
import { createEventReader } from './event-lines.ts';

const LIMIT = 24;
const fits = { a: 'x'.repeat(LIMIT - 8) };
const tooLong = JSON.stringify({ a: `${fits.a}x` });
const stream = Buffer.concat([
  Buffer.from(`{"a":"🙂 ñ"}\r\n\nnull\n[]\n42\nplain {}\n{"cut":\n{no}\n  {}  \n`),
  Buffer.from([0xff, 0xfe, 0x0a]),
  Buffer.from(`${JSON.stringify(fits)}\n${tooLong}\n${'y'.repeat(60)}{"tail":1}\n{"last":true}`),
]);

it('reads the same events however the bytes are cut', () => {
  for (let size = 1; size <= stream.length; size++) {
    const events: Fields[] = [];
    const lost: string[] = [];
    const reader = createEventReader(
      LIMIT,
      (event) => events.push(event),
      (head) => lost.push(head.slice(0, 7)),
    );
    for (let at = 0; at < stream.length; at += size) reader.push(stream.subarray(at, at + size));
    expect(events).toEqual([{ a: '🙂 ñ' }, {}, fits]);
    reader.end();
    reader.end();
    expect(events.slice(3)).toEqual([{ last: true }]);
    expect(lost).toEqual(['{"a":"x', 'yyyyyyy']);
  }
});

it('spends one exception on a flood of near-JSON, and loses no event inside it', () => {
  const nonsense = ['{x}', '{"type":x}', '{"a":1,}', '{"a":[1}', '{"a":01}', '{"a":"\\x"}', '{"a":"\t"}', '{}{}'];
  const real = '{ "a" : [1, -0.5e+3, true, false, null, [ ], { }], "b":{"\\u00f1\\"":"ñ\\n"} }';
  const events: Fields[] = [];
  const parse = vi.spyOn(JSON, 'parse');
  createEventReader(1000, (event) => events.push(event)).push(Buffer.from(`${[...nonsense, real].join('\n')}\n`));
  const parsed = parse.mock.calls.map(([text]) => text);
  parse.mockRestore();
  expect([parsed, events]).toEqual([['{x}', real], [JSON.parse(real)]]);
});
