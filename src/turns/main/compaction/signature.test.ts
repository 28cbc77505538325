import { createHash } from 'node:crypto';
import { expect, it } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { emptyPrefix, extendPrefix, prefixSig } from './signature.ts';

it('signs in pieces and in steps as it would at once, and lets the loop run inside one large message', async () => {
  let time = 0;
  let loopRan = false;
  const clock = { ...manualClock(), monotonic: () => (time += 3) };
  // Every even offset falls between the halves of a character.
  const content = `a${'🙂'.repeat(600_000)}`;
  setImmediate(() => {
    loopRan = true;
  });
  const first = await extendPrefix(clock, emptyPrefix(), [{ role: 'user', content }]);
  expect(loopRan).toBe(true);
  const both = await extendPrefix(clock, first, [{}]);
  const sha = (text: string) => createHash('sha1').update(text).digest('hex').slice(0, 16);
  expect([first, both].map(prefixSig)).toEqual([`1:${sha(`user:${content}\0`)}`, `2:${sha(`user:${content}\0:\0`)}`]);
});
