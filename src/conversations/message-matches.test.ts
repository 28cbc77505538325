import { expect, test } from 'vitest';
import { RENDER_MSG_CAP } from '../chat/drawn-text.ts';
import { patternOf } from '../chat/find-text.ts';
import { storesMatch } from './message-matches.ts';
import type { ChatMessage } from './records.ts';

test.each<[string, object, boolean]>([
  ['its text', { content: 'una Aguja' }, true],
  ['a done line', { appActions: ['leer', 'aguja'] }, false],
  ['an attachment', { attachments: [{ name: 'aguja.png' }] }, false],
  ['what only the agent got', { text: 'hola', content: 'hola aguja' }, true],
  ['the end that is cut', { content: `${'x'.repeat(RENDER_MSG_CAP)}aguja` }, true],
  ['a hidden message', { content: 'aguja', _hidden: true }, true],
  ['a note of the system', { content: 'aguja', _system: true }, false],
  ['fields of the wrong type', { content: 4, appActions: {}, attachments: 'aguja', kbCardSnap: 1 }, false],
])('a word in %s', (_, fields, stores) => {
  const message: ChatMessage = { role: 'user', content: '', ...fields };
  const pattern = patternOf('aguja');
  expect(storesMatch(message, pattern)).toBe(stores);
});
