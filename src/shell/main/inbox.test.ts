import { expect, test } from 'vitest';
import { encode } from '../values.ts';
import { Mark } from '../wire.ts';
import { createInbox } from './inbox.ts';

test('long lists come in short runs and arrive whole, also inside one another', () => {
  const messages = Array.from({ length: 3_000 }, (_, n) => ({ n, text: 'ñ'.repeat(200), none: undefined }));
  const rows = Array.from({ length: 3_000 }, (_, n) => [n, 'x'.repeat(200)]);
  const value = [{ messages }, rows, ['y'.repeat(300_000)], messages, []];
  const runs: string[] = [];
  const { text } = encode(value, runs);
  expect(Math.max(text.length, ...runs.map((run) => run.length))).toBeLessThan(400_000);

  const join = createInbox();
  for (const run of runs) join(Mark.endOfRun, Buffer.from(run).toString('base64'));
  expect(join(Mark.last, text)).toStrictEqual(value);
});
