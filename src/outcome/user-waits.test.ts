import { expect, test } from 'vitest';
import { delivery, request } from './user-waits.ts';

const BLOCKED = 'I cannot continue until you answer';
const awaitUser = (argument: string) => `@@ZUV:await_user:${argument}@@`;

test('directives give one request each, and silence the prose', () => {
  expect(request(`${BLOCKED}. ${awaitUser('[c1]: Which "main" branch? ')}\n${awaitUser('12345678')}`)).toEqual([
    { id: 'c1', reason: 'Which main branch?' },
    { id: null, reason: '12345678' },
  ]);
});

test.each([
  'Please verify your identity',
  'VERIFICA TU EDAD en el sitio',
  "I can't continue until you choose one",
  'I cannot pass the verification of your age',
  'No puedo: tu identidad sigue sin verificar',
  'No puedo seguir hasta que inicies sesion',
  'I cannot log in and can’t proceed until you sign in',
  `I cannot continue${' '.repeat(120)}until you provide it`,
])('a wait: %s', (sentence) => {
  expect(request(`Done so far! ${sentence}.\nThanks`)).toEqual([{ id: null, reason: sentence }]);
});

test.each([
  awaitUser('1234567'),
  awaitUser('[card1]:short'),
  awaitUser('x'.repeat(801)),
  awaitUser('write to a@b.c first'),
  awaitUser('two lines\nof reason'),
  '@@ZUV:AWAIT_USER:a long enough reason@@',
  `~~~\n${awaitUser('a long enough reason')}\n~~~`,
  `\`a\n${awaitUser('a long enough reason')}\``,
  `It said "Stop. ${BLOCKED}."`,
  `It said “Stop. ${BLOCKED}.”`,
  `“Unclosed, and then "Stop. ${BLOCKED}."`,
  `  > Stop. ${BLOCKED}.`,
  `${BLOCKED}, but don't worry`,
  'I can’t continue until you choose',
  'Verify your agenda',
  'Verifica tu edadé',
  'Shall I continue? Tell me if you approve.',
  `I cannot continue${' '.repeat(121)}until you provide it`,
])('no wait: %s', (text) => {
  expect(request(text)).toEqual([]);
});

test('several sentences make one reason, of which the end is kept', () => {
  expect(request(`Verify your age! Fine. ${BLOCKED}`)[0]?.reason).toBe(`Verify your age. ${BLOCKED}`);
  const reason = request(`${`${BLOCKED}.\n`.repeat(50)}Verify your age`)[0]?.reason;
  expect(reason).toHaveLength(1200);
  expect(reason).toMatch(/Verify your age$/);
});

test.each([
  ['a wait between two sentences', `First v1.2 done. ${BLOCKED}. Last.`, 'First v1.2 done. Last.'],
  ['one of two waits, in Spanish', 'Hecho. No puedo seguir hasta que respondas. Verifica tu edad.', 'Hecho.'],
  ['a wait on a line of its own', `First\nVerify your age\nLast`, 'First\nLast'],
  ['a question that repeats a directive', `Done. Which branch?\n${awaitUser('Which branch!')}`, 'Done.'],
  ['a wait in code', `\`\`\`\n${BLOCKED}.\n\n\n\n\`\`\``, `\`\`\`\n${BLOCKED}.\n\n\n\n\`\`\``],
  ['the end of a line before a fence', `Done. ${BLOCKED}\n\`\`\`\nx\n\`\`\``, 'Done.\n```\nx\n```'],
  ['a reason without words', `One.\n\nTwo.\n${awaitUser('????????')}`, 'One.\n\nTwo.'],
])('delivery: %s', (_name, text, expected) => {
  expect(delivery(text)).toBe(expected);
});
