import { expect, test } from 'vitest';
import { langInstruction, tailLangMandate, withoutSentinels } from './language.ts';

test.each([
  [undefined, '', 'SPANISH'],
  ['[[NN_LANG:ENGLISH]]\n[[NN_REVIEW_MANDATE]]', '', 'ENGLISH'],
  ['Uno\n[[NN_LANG:SPANISH]]\nDos\n[[NN_LANG:ENGLISH]]', 'Uno\nDos', 'SPANISH'],
  ['Uno\n\n[[NN_REVIEW_MANDATE]] dos [[NN_REVIEW_MANDATE]]', 'Uno\n dos ', 'SPANISH'],
  ['Uno\n[[NN_LANG:FRENCH]]', 'Uno', 'SPANISH'],
  ['[[NN_LANG:english]]', '[[NN_LANG:english]]', 'SPANISH'],
])('the rules %j are read as %j and answered in %s', (tail, read, language) => {
  expect(withoutSentinels(tail)).toBe(read);
  expect(langInstruction(tailLangMandate(tail))).toContain(`Your default reply language is ${language}.`);
});
