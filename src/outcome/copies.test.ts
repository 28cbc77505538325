/*
 * Passes replies with one loop directive through withoutCopies, over a chat from openRunner. Its
 * third argument plays what the tools have told: the hash of one signature in the first test,
 * ANY_GATE in the second. A refused directive leaves nothing in the text, so an unchanged text
 * means that it may act.
 */
import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { openRunner } from '../../test/runner.ts';
import { _dirSig, ANY_GATE } from '../agents/directives.ts';
import { sha256OfText } from '../base/sha256.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { withoutCopies } from './copies.ts';

test('an order that stands in the instructions of every turn can still be given, in the way that its refusal names', () => {
  const { host } = openRunner({ outcome: {} }).chat();
  const order = directive('loop_delete', { name: 'web' });
  // The third piece between colons is the payload with its closing "@@", which the slice drops.
  // The hash must cover the signature that withoutCopies computes from the reply.
  const quoted = [sha256OfText(_dirSig('loop_delete', order.split(':')[2]?.slice(0, -2)))];
  const { text, refused } = withoutCopies(order, host, quoted);
  expect([text.trim(), refused]).toEqual(['', [expect.stringContaining('a further field "asked"')]]);
  const anew = directive('loop_delete', { name: 'web', asked: 'Borra el bucle' });
  expect(withoutCopies(anew, host, quoted)).toEqual({ text: anew, refused: [] });
});

test("a loop's command that may come from a picture takes a yes from where the user has read of it", () => {
  const command = directive('loop_create', { name: 'web', task: 'Mira', gate: 'make' });
  const sawPicture = [ANY_GATE];
  const { host } = openRunner({ outcome: {} }).chat([{ role: 'user', content: 'Mira la captura', ts: 1 }]);
  const { refused } = withoutCopies(command, host, sawPicture);
  // The stored refusal is what later proves that the user was asked about the command.
  const asked: ChatMessage = { role: 'assistant', content: '¿Lo vigilo?', ts: 2, appActions: refused };
  const isLeft = (yes: Partial<ChatMessage>) => {
    const said: ChatMessage = { role: 'user', content: 'Sí', ts: 3, ...yes };
    const chat = openRunner({ outcome: {} }).chat([...host.history(), asked, said]);
    return withoutCopies(command, chat.host, sawPicture).text === command;
  };
  expect([isLeft({}), isLeft({ _tg: '42' })]).toEqual([true, false]);
  // The yes with the key 42 counts once the question's ts, 2, is listed under that key. Each
  // isLeft call builds a new chat, so it sees this change.
  asked._tgSeen = { 42: [2] };
  expect(isLeft({ _tg: '42' })).toBe(true);
});
