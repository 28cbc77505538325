import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, user } from '../../../test/tasks.ts';

const asks = (told: string, question = COLOUR) => `${told}\n@@ZUV:await_user:${question}@@`;
const COLOUR = '¿De qué color?';
const COATS = '¿Doy otra mano?';
const COUNTED = 'De la 1 a la 120: bien.';

/** Has an agent work on a card or on a message, and answers what its chat shows then, and the card. */
async function talk(order: string, replies: readonly string[], { isCard = false, forgets = false } = {}) {
  const work = card('k1', { title: order, agentConvId: 'c1' });
  const opened = openRunner({ outcome: {}, board: memoryBoard(isCard ? [work] : []) });
  const chat = opened.chat(isCard ? [user(order, { kbCardIds: ['k1'] })] : []);
  const { history } = chat.panel;
  if (isCard) opened.runner.runs.start(chat.host, { automatic: false });
  else await opened.write(chat, order);
  for (const [at, reply] of replies.entries()) {
    if (at > 0) await opened.write(chat, 'Sí, verde');
    await opened.clock.advance(0);
    if (forgets) history.splice(0, Infinity, ...history.filter(({ waitingForUser }) => !waitingForUser));
    await opened.asked[at]?.answer(reply, { actions: ['Edita a.ts'] });
    await opened.clock.advance(1000);
  }
  const shown = history.filter(({ role, _hidden }) => role === 'assistant' && !_hidden).map(({ content }) => content);
  return { shown, onCard: work.doneAnswer?.text };
}

test.each<[what: string, order: string, replies: string[], shown: string[]]>([
  ['once', 'Pinta la puerta', [asks('Lijada.'), 'Pintada.'], [`Lijada.\n\n${COLOUR}`, 'Pintada.']],
  [
    'once before each of two questions',
    'Pinta la puerta',
    [asks('Lijada.'), asks('Pintada.', COATS), 'Lista.'],
    [`Lijada.\n\n${COLOUR}`, `Pintada.\n\n${COATS}`, 'Lista.'],
  ],
  [
    'twice, if the agent says it twice',
    'Pinta la puerta',
    [asks('Lijada.'), 'Lijada.'],
    [`Lijada.\n\n${COLOUR}`, 'Lijada.'],
  ],
  [
    'again, if nothing else is said',
    'Pinta la puerta',
    [asks('Lijada.'), '👍'],
    [`Lijada.\n\n${COLOUR}`, 'Lijada.\n\n👍'],
  ],
  [
    'again with the rest of a count',
    'Revisa 300 fichas',
    [asks(`${COUNTED}\n@@ZUV:progreso:120/300@@`), 'Las otras: mal.\n@@ZUV:progreso:300/300@@'],
    [`${COUNTED}\n\n${COLOUR}`, `${COUNTED}\n\nLas otras: mal.`],
  ],
])('what is told before a question stands in the chat %s', async (_what, order, replies, shown) => {
  expect((await talk(order, replies)).shown).toEqual(shown);
});

test('a card holds all of it, and so does the chat when the question is gone', async () => {
  const replies = [asks('Lijada.'), 'Pintada. @@ZUV:kanban_done:k1@@'];
  const whole = 'Lijada.\n\nPintada.';
  expect(await talk('Puerta', replies, { isCard: true })).toEqual({
    shown: [`Lijada.\n\n${COLOUR}`, 'Pintada.'],
    onCard: whole,
  });
  expect((await talk('Pinta la puerta', replies, { forgets: true })).shown).toEqual([whole]);
});

test('also when its agent leaves the card open', async () => {
  const left = Array(3).fill('Pintada.');
  const { shown, onCard } = await talk('Puerta', [asks('Lijada.'), ...left], { isCard: true });
  expect([shown.slice(0, 2), onCard]).toEqual([[`Lijada.\n\n${COLOUR}`, 'Pintada.'], 'Lijada.\n\nPintada.']);
});
