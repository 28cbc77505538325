import { expect, test } from 'vitest';
import { acknowledgment } from './acknowledgment.ts';

test.each([
  ['Understood! I’ll write it now.', 'Create a post', true],
  ['Haré el cambio', 'corrige esto', true],
  ['Claro, voy a hacerlo.\n```\nplan. More.\n```', 'hazlo ya, haz eso', true],
  ['Read it. No files were created. Later I will.', 'fix it', true],
  ['No se ha creado nada. Lo haremos mañana.', 'crea el post', true],
  ["Understood! I'll write it now.", 'Was it created? Explain the prefix', false],
  ["I'll explain. It was a typo, now gone.", 'fix it', false],
  ['I willingly did it', 'fix it', false],
  ['No changes were made: the shared file was right.', 'fix it', false],
  ['```\nI will do it\n```', 'fix it', false],
])('"%s" only promises "%s": %s', (reply, task, expected) => {
  expect(acknowledgment(reply, task)).toBe(expected);
});
