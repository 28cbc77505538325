import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { openRunner } from '../../test/runner.ts';
import { _dirSig } from '../agents/directives.ts';
import { sha256OfText } from '../base/sha256.ts';
import { withoutCopies } from './copies.ts';

test('an order that stands in the instructions of every turn can still be given, in the way that its refusal names', () => {
  const { host } = openRunner({ outcome: {} }).chat();
  const order = directive('loop_delete', { name: 'web' });
  const quoted = [sha256OfText(_dirSig('loop_delete', order.split(':')[2]?.slice(0, -2)))];
  const { text, refused } = withoutCopies(order, host, quoted);
  expect([text.trim(), refused]).toEqual(['', [expect.stringContaining('a further field "asked"')]]);
  const anew = directive('loop_delete', { name: 'web', asked: 'Borra el bucle' });
  expect(withoutCopies(anew, host, quoted)).toEqual({ text: anew, refused: [] });
});
