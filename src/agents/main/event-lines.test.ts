import { expect, it } from 'vitest';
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
