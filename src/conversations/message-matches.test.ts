import { expect, test } from 'vitest';
import { RENDER_MSG_CAP } from '../chat/drawn-text.ts';
import { patternOf } from '../chat/find-text.ts';
import { mayShowMatch, storesMatch } from './message-matches.ts';
import type { ChatMessage } from './records.ts';

test.each<[string, object, boolean, boolean]>([
  ['its text', { content: 'una Aguja' }, true, true],
  ['a done line', { appActions: ['leer', 'aguja'] }, true, false],
  ['an attachment', { attachments: [{ name: 'aguja.png' }] }, true, false],
  ['what only the agent got', { text: 'hola', content: 'hola aguja' }, false, true],
  ['the end that is cut', { content: `${'x'.repeat(RENDER_MSG_CAP)}aguja` }, false, true],
  ['a hidden message', { content: 'aguja', _hidden: true }, false, true],
  ['a note of the system', { content: 'aguja', _system: true }, false, false],
  ['fields of the wrong type', { content: 4, appActions: {}, attachments: 'aguja', kbCardSnap: 1 }, false, false],
])('a word in %s', (_, fields, shows, stores) => {
  const message: ChatMessage = { role: 'user', content: '', ...fields };
  const pattern = patternOf('aguja');
  expect([mayShowMatch(message, pattern), storesMatch(message, pattern)]).toEqual([shows, stores]);
});
