/*
 * Pairs replies with the tasks they answer, in English and Spanish, and checks which ones
 * `acknowledgment` takes for a bare promise. Such a reply either consists of one promise or admits
 * that nothing was done and promises it too.
 */
import { expect, test } from 'vitest';
import { acknowledgment } from './acknowledgment.ts';

// The false rows each break one condition. "Was it created? Explain the prefix" holds no order,
// because `create` and `fix` count only as whole words. A colon ends the lone promise, and a reply
// that waits for a password or a key hangs on the user.
test.each([
  ['Understood! I’ll write it now.', 'Create a post', true],
  ['Haré el cambio', 'corrige esto', true],
  ['Claro, voy a hacerlo.\n```\nplan. More.\n```', 'hazlo ya, haz eso', true],
  ['Read it. No files were created. I will do it later.', 'fix it', true],
  ['No se ha creado nada. Lo haré mañana.', 'crea el post', true],
  ["Understood! I'll write it now.", 'Was it created? Explain the prefix', false],
  ["I'll explain. It was a typo, now gone.", 'fix it', false],
  ['I willingly did it', 'fix it', false],
  ['No changes were made: the shared file was right.', 'fix it', false],
  ['```\nI will do it\n```', 'fix it', false],
  ["I'll need the password of the server.", 'Fix the login', false],
  ['Voy a dejarlo como está, porque ya funciona.', 'haz lo que creas mejor', false],
  ['Haré la publicación en cuanto me des la clave.', 'Publica la web', false],
  ['No he publicado nada: falta la clave. Pásamela y haré la publicación.', 'Publica la web', false],
  ["No changes were made: the text was right. If you want, I'll change it.", 'Update the page', false],
  ['I will create it tomorrow.', 'Fix this sentence: I will create it tomorow', false],
  ['Voy a Madrid, Sevilla y Cádiz.', 'haz una lista de tus viajes', false],
  ['De acuerdo, voy a publicarla ahora mismo.', 'Publica la web', true],
])('"%s" only promises "%s": %s', (reply, task, expected) => {
  expect(acknowledgment(reply, task)).toBe(expected);
});
