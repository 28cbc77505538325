import { expect, test } from 'vitest';
import type { ChatMessage } from '../conversations/records.ts';
import { resume, resumeParts, taskText } from './wait-answers.ts';

const SIGN_IN = 'I cannot continue until you sign in';
const AGE = 'Please verify your age';
const EMAIL = 'I cannot continue until you provide a contact email';
const COLOURS = 'I cannot go on until you choose between the "dark red", option dark blue or “green”. Or pink';
const COLORES = 'No puedo seguir hasta que elijas entre la opción rápida o la segura';
const FREE = 'I cannot continue until you choose a name';
const PROJECT = 'No puedo seguir hasta que proporciones el nombre del proyecto';
const OPEN = 'Which page should I manage?';

test.each<[reason: string, answer: string, accepted: 'always' | 'bound' | 'never']>([
  [OPEN, 'la 2', 'bound'],
  [OPEN, '  ', 'never'],
  [OPEN, 'Aqui esta la clave', 'always'],
  [OPEN, 'here is: the key', 'bound'],
  [OPEN, 'The answer is.', 'bound'],
  [OPEN, 'here is …; more', 'bound'],
  [OPEN, 'here is .env', 'always'],
  [OPEN, 'verified', 'bound'],
  [SIGN_IN, 'Ya inicié sesión!', 'always'],
  [SIGN_IN, 'I have signed in', 'always'],
  [SIGN_IN, 'Listo, ya he entrado', 'bound'],
  [AGE, 'Done! I have verified my age, go on', 'always'],
  [AGE, 'ya verifique mi identidad', 'always'],
  [AGE, 'Verificado.', 'always'],
  [AGE, 'I verified my agenda', 'never'],
  [AGE, 'here is my passport', 'never'],
  [AGE, 'ok, voy', 'never'],
  [AGE, 'Hecho', 'bound'],
  [AGE, 'Sí, ya está', 'bound'],
  [AGE, 'Ya lo hice', 'bound'],
  [AGE, 'I did it', 'bound'],
  [AGE, "I'm verified", 'always'],
  [AGE, "I've verified my identity", 'always'],
  [AGE, "It's done", 'bound'],
  [AGE, 'Ya', 'bound'],
  [AGE, 'Verificado, sigue', 'always'],
  [AGE, 'Ya me he verificado con el DNI', 'always'],
  [AGE, "I've verified it with my driving licence", 'always'],
  [AGE, 'Acabo de verificarla', 'always'],
  [AGE, 'Ya he pasado la verificación', 'bound'],
  [AGE, 'Tengo que verificarla', 'never'],
  [AGE, 'Verificado con errores', 'never'],
  [AGE, 'Lo he verificado con el cliente, publica la web', 'never'],
  [AGE, 'Ya he terminado con el logo, úsalo', 'never'],
  [AGE, 'Verificado en el móvil, se ve bien', 'never'],
  [AGE, 'Verificado gracias', 'always'],
  [AGE, 'Hecho gracias', 'bound'],
  [AGE, 'Todo listo', 'bound'],
  [AGE, 'Verification complete', 'bound'],
  [AGE, 'Ya voy', 'never'],
  [AGE, 'Lista los archivos', 'never'],
  ['Could you verify your identity at the bank?', 'in a minute', 'never'],
  ['Verify your identity on the page that the bank will show', 'ok, later', 'never'],
  ['¿Has verificado ya tu identidad?', 'No', 'bound'],
  ['¿Añado la verificación de edad al registro?', 'Sí', 'bound'],
  ['I cannot continue until you provide the key of the age verification', 'k-12', 'bound'],
  ['El banco pide verificar la identidad', 'Listo, ya la he verificado', 'always'],
  ['Verifica con Stripe tu identidad', '¿Dónde?', 'never'],
  ['No puedo seguir: tu identidad sigue sin verificar', 'vale', 'never'],
  ['¿Qué edad tiene tu hija?', '8 años', 'bound'],
  ['¿Qué proveedor uso para la verificación de identidad?', 'Stripe', 'bound'],
  ['Which age verification should I use?', 'Yoti', 'bound'],
  ['¿Qué edad tiene tu hija?', 'La respuesta es 8 años', 'always'],
  ['¿Qué identidad visual prefieres, la azul o la verde?', 'La azul', 'bound'],
  ['Which git identity should sign the commits?', 'the work one', 'bound'],
  ['¿Verifico la edad del cliente? ¿Cuántos años tiene?', '41', 'bound'],
  [EMAIL, 'ana@example.org', 'always'],
  [EMAIL, 'ana@example', 'bound'],
  [EMAIL, 'mail ana@example.org', 'bound'],
  [EMAIL, 'aquí tienes: ana', 'always'],
  [COLOURS, 'Green.', 'always'],
  [COLOURS, 'the answer is use option the dark red!', 'always'],
  [COLOURS, 'gre', 'always'],
  [COLOURS, 'blue', 'always'],
  [COLOURS, 'lue', 'bound'],
  [COLOURS, 'dark', 'bound'],
  [COLOURS, 'pink', 'bound'],
  [COLOURS, 'Go ahead!', 'bound'],
  ["I cannot go on until you choose the 'main' or the 'main copy'", 'main', 'always'],
  [COLORES, 'elige la rápida', 'always'],
  [COLORES, 'pida', 'bound'],
  [FREE, 'la respuesta es Orión', 'always'],
  [FREE, 'Orión', 'bound'],
  [FREE, 'listo', 'bound'],
  [FREE, `la respuesta es ${'x'.repeat(201)}`, 'bound'],
  [PROJECT, 'Proyecto web-2.0', 'always'],
  [PROJECT, 'proyecto ¿cuál?', 'bound'],
])('"%s" takes "%s": %s', (reason, answer, accepted) => {
  expect([resume(answer, reason), resume(answer, reason, true)]).toEqual([accepted === 'always', accepted !== 'never']);
});

test.each<[reason: string, message: string, bound: boolean, task: string | null]>([
  [COLOURS, ' green. Now fix the header. And more ', false, 'Now fix the header. And more'],
  [COLOURS, 'green\r\n\r\nnext', false, 'next'],
  [EMAIL, 'ana@example.org; then publish', false, 'then publish'],
  [OPEN, 'use v1.2 of index.html', true, ''],
  [AGE, `Done! I verified my age.${'\n'.repeat(50)}Publish it`, false, 'Publish it'],
  [COLOURS, 'Something else. green', false, null],
  [OPEN, 'The answer is. Later', false, null],
  [OPEN, 'Aquí tienes:\nCalle Mayor 1', true, ''],
  [OPEN, 'Aquí tienes la clave. Ponla arriba', true, ''],
  [OPEN, 'La respuesta es la 2. ¡Muchas gracias!', true, ''],
  [COLORES, 'La segura. Bórralos', true, ''],
  [AGE, 'Ya. Gracias.', true, ''],
  [SIGN_IN, 'Ya he iniciado sesión. Continúa.', false, ''],
])('"%s" leaves of "%s" its task', (reason, message, bound, task) => {
  expect(resumeParts(message, reason, bound)).toEqual(task === null ? null : { task });
});

test.each<[string, Partial<ChatMessage>, string]>([
  ['what follows the answer', {}, 'Fix it'],
  ['the same before a list of attachments', { content: 'Yes. Fix it [files]', text: 'Yes. Fix it\n' }, 'Fix it'],
  ['all of an edited message', { content: 'Yes. Leave it' }, 'Yes. Leave it'],
  ['all of a mere answer', { _waitReplyOnly: true }, 'Yes. Fix it'],
  ['the text before the content', { _waitReplyApplied: false, text: 'Shown' }, 'Shown'],
])('the task of a message is %s', (_name, fields, expected) => {
  const answer = { content: 'Yes. Fix it', _waitReplyApplied: true, _waitReplyTask: 'Fix it' };
  expect(taskText({ role: 'user', ...answer, ...fields })).toBe(expected);
});
