import { expect, test } from 'vitest';
import type { Fields } from '../../../base/json.ts';
import { createSaidText } from './said.ts';

const told = (id: string, ...content: Fields[]): Fields => ({ type: 'assistant', uuid: id, message: { id, content } });
const text = (words: string): Fields => ({ type: 'text', text: words });
const thinks: Fields = { type: 'thinking', thinking: 'Hm.' };
const sentOn = (more: Fields = {}): Fields => ({
  type: 'user',
  isSynthetic: true,
  message: { content: [text('Go on.')] },
  ...more,
});

// As the real program tells them.
test.each<[string, Fields[], result: string, answer: string]>([
  [
    'its connection was lost, and it went on in two texts',
    [told('a', text('One, ')), sentOn(), told('b', text('two, ')), told('b', text('three.'))],
    'two, three.',
    'One, two, three.',
  ],
  [
    'it thought between two texts',
    [told('a', text('One, ')), sentOn(), told('b', thinks), told('b', text('two.'), thinks, text('Three.'))],
    'two.\n\nThree.',
    'One, two.\n\nThree.',
  ],
  [
    'the program took a broken call back, with what had stood before it',
    [
      told('a', text('One, ')),
      sentOn(),
      told('b', text('two. @@ZUV:a:x@@')),
      sentOn({ retracted_message_uuids: ['b'] }),
      { ...told('c', text('two.')), supersedes: ['b'] },
    ],
    'two.',
    'One, two.',
  ],
  [
    'a safeguard stopped it',
    [told('a', text('One.')), sentOn({ refusal_retry: true }), told('b', text('Two.'))],
    'Two.',
    'One.\n\nTwo.',
  ],
])('an answer is whole, and nothing in it stands twice, when %s', (_how, events, result, answer) => {
  const said = createSaidText();
  for (const event of events) said.note(event);
  expect(said.answer(result)).toBe(answer);
});
