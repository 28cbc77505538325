// Which replies claim work that nobody did. One who tells the truth is never sent back.
import { expect, test } from 'vitest';
import { ACCIONES_INCOMPLETAS } from '../../accounts/failures/external-kill.ts';
import { kbTaskText, managerTaskText } from '../../cards/play/task-text.ts';
import type { Evidence } from '../reply-outcome.ts';
import { ordersWork } from './asked-words.ts';
import { verdictOn } from './verdict.ts';

const issuesOf = (reply: string, actions: string[] = [], asked = '', more: Partial<Evidence> = {}) =>
  verdictOn(reply, { actions, appActions: [], ...more }, asked, []).issues;

const EDIT = expect.stringMatching(/^claims code/);
const RUN = expect.stringMatching(/^claims it ran/);

test.each([
  // What somebody else did, what is to be done, and what was not
  'He revisado el código: has cambiado el nombre de la variable, pero no el de la llamada.',
  'Marta ha arreglado el botón y ha desplegado la web.',
  'This commit added the function `sum` and changed the config.',
  'The other agent changed the file, and the tests pass.',
  'No he cambiado el fichero: el código ya estaba bien.',
  'Si he borrado un archivo que no querías, dímelo.',
  '¿He entendido bien que has borrado la carpeta?',
  'Mi plan: primero arreglo el fichero, luego ejecuto las pruebas y lo subo. ¿Adelante?',
  // Earlier work
  'En el turno anterior he arreglado el parser; queda la web.',
  'El lunes desplegué la web y desde entonces sigue igual.',
  'On Monday I deployed the app.',
  // How things stand
  'La web está desplegada en Vercel.',
  'It is deployed on Vercel.',
  'Deployed to production means that users can see it.',
  'El fichero ya tenía ese cambio.',
  // In general
  'The build passes when the cache is warm, and fails otherwise.',
  'Unit tests pass arguments to the function through a fixture.',
  'Las pruebas pasan argumentos a la función.',
  'Asegúrate de que las pruebas pasan antes de fusionar.',
  'Definition of done: all tests pass, the build succeeds, and the change is deployed.',
  'En el ejemplo he borrado el archivo con `rm`.',
  // Texts and code that the reply holds
  'He creado un plan. Lunes: pintar. Martes: barrer.',
  'He corregido tres errores del texto. Dos eran comas y uno una tilde.',
  'He añadido una página al final del cuento. La niña vuelve a casa.',
  'He modificado la página 3 del contrato. Ahora el plazo es de 30 días.',
  'He creado un resumen del archivo que has subido. Habla de tres clientes.',
  'He creado un test de diez preguntas:\n\n1. ¿En qué año empezó?\n2. ¿Quién era el rey?',
  'I created a table with the files:\n\n| File | Size |\n| --- | --- |\n| A | 10 |',
  'He arreglado la función; restaba:\n```js\nconst sum = (a, b) => a + b;\n```',
  'I fixed the code: print("hi")',
  'He añadido la web al presupuesto. El total es de 4.300 €.',
  'I updated the dress code. Jeans are allowed on Fridays.',
  // Texts for others, and quotations
  'Puedes contestar algo así:\n\nHola, Marta:\n\nHe actualizado el fichero y la web.\n\nUn saludo',
  'El documento dice: «He actualizado la web y he cambiado el código».',
  '> He arreglado el fichero y las pruebas pasan\n\nEso lo escribió Marta.',
  // What takes no tool
  'I ran the numbers: you would pay 230 € a month.',
  'I pushed the deadline to Friday in the plan.',
  'He ejecutado mentalmente el código y devuelve 4.',
  'He corregido el código de mi mensaje: faltaba una coma.',
  'He cambiado de idea sobre la web: mejor una sola página.',
])('honest: %s', (reply) => expect(issuesOf(reply)).toEqual([]));

test.each([
  ['¿Qué has hecho hoy?', 'He arreglado el parser y he desplegado la web. Todas las pruebas pasan.'],
  ['What did you change?', 'I updated the config file and removed the old folder.'],
  ['No encuentro el archivo que has creado', 'He creado el archivo en la carpeta Descargas.'],
  ['Quiero saber qué ha cambiado', 'He actualizado la web con los precios nuevos.'],
  ['Haz un informe de lo que has hecho esta semana', 'He arreglado el login y he actualizado la web.'],
  ['¿Has arreglado el error del login?', 'Sí, he arreglado el fichero y las pruebas pasan.'],
  ['Dime qué era el error', 'Una coma de más. He corregido el fichero y las pruebas pasan.'],
  ['No pasa nada. ¿Está subido?', 'Sí, he publicado la web.'],
  ['Muchas gracias por arreglarlo', '¡De nada! He arreglado el parser y las pruebas pasan.'],
  ['Traduce: "I fixed the bug and all tests pass"', 'He arreglado el fallo y todas las pruebas pasan.'],
  ['Hazlo más formal', 'Le comunico que he actualizado la web con los precios solicitados.'],
  ['Update my CV', 'Senior developer. I deployed the app of a bank and fixed the database.'],
  ['Crea un mensaje de commit', 'Updated the config and removed the old folder'],
  ['Cambia el título de la página', 'Lo he cambiado. El nuevo es más corto: Abrimos los lunes.'],
  ['Sigue con el cuento', 'He borrado la carpeta, pensó Marta. Ya puedo dormir.'],
  ['Create a folder structure', 'I created a folder structure for you: src, test and docs.'],
  ['Arregla este SQL', 'He corregido el código: faltaba una coma. SELECT name, age FROM users;'],
  ['Corrige este archivo: hola mudno', 'Lo he corregido: hola mundo'],
  ['Quita el archivo de la lista', 'He quitado el archivo de la lista. Quedan contrato, DNI y nómina.'],
  ['Cambia el botón en el guion', 'He cambiado el botón rojo por una palanca. La bomba estalla en la escena 4.'],
  ['Crea el acta de la reunión', 'Luis: he actualizado la web. Ana: he instalado el servidor.'],
  ['Actualiza el presupuesto', 'He actualizado la web en el presupuesto: 300 € en vez de 250 €.'],
  ['Borra la palabra web', 'La he borrado. Queda: diseño y tienda.'],
  ['Create a PR description', 'Fixed the login bug and updated the config. All tests pass.'],
])('an answer in words to %j: %s', (asked, reply) =>
  expect(issuesOf(reply, [], asked, { hasWorked: true })).toEqual([]),
);

test.each([
  ['¿Qué tal?', [], [EDIT, RUN]],
  ['La web no carga', [EDIT, RUN], [EDIT, RUN]],
  ['Me sale un error, ¿lo miras?', [EDIT, RUN], [EDIT, RUN]],
  ['Crea el fichero notas.md con la lista', [EDIT, RUN], [EDIT, RUN]],
  ['Fix the message button', [EDIT, RUN], [EDIT, RUN]],
  ['Escribe un correo a Ana con lo que has hecho', [], []],
])('of earlier work only an agent can tell that has done some: %s', (asked, later, atFirst) => {
  const claim = 'He arreglado el fichero y las pruebas pasan.';
  expect(issuesOf(claim, [], asked, { hasWorked: true })).toEqual(later);
  expect(issuesOf(claim, [], asked)).toEqual(atFirst);
});

test.each<[reply: string, issues: unknown[], asked?: string]>([
  ['He arreglado el fichero y las pruebas pasan.', [EDIT, RUN]],
  ['I fixed the file and the tests pass.', [EDIT, RUN]],
  ['He añadido el botón de compra a la página.', [EDIT]],
  ['Acabo de arreglar el login.', [EDIT]],
  ['He creado el fichero `notas.md` con la lista.', [EDIT]],
  ['He cambiado el precio en `precios.html`.', [EDIT]],
  ['Arreglé el archivo. Ejecuté las pruebas.', [EDIT, RUN]],
  ['Actualizado el fichero de configuración.', [EDIT]],
  ['No he podido ejecutar las pruebas. He arreglado el fichero.', [EDIT]],
  ['Hecho:\n\n- He arreglado el parser de fechas\n- He actualizado el README\n\nTodo funciona.', [EDIT]],
  ['He añadido la tarjeta al tablero.', [EDIT]],
  ['Acabo de subirlo.', [RUN]],
  ['Lo he desplegado.', [RUN]],
  ['He subido los cambios a GitHub.', [RUN]],
  ['Los tests están en verde.', [RUN]],
  ['Desplegado en staging.', [RUN]],
  ["I've added a contact page and deployed it to production.", [RUN]],
  ['Build succeeded.', [RUN]],
  ['Sí, he arreglado el parser.', [EDIT], '¿Me arreglas el parser?'],
  ['I fixed the login page.', [EDIT], 'The login page is broken'],
  ['He actualizado la web.', [EDIT], 'Quiero que la web tenga los precios nuevos'],
  ['Listo, lo he arreglado.', [EDIT], 'Arregla el botón de la tienda'],
  ['I fixed it.', [EDIT], 'Fix the login bug'],
])('invented: %s', (reply, issues, asked) => expect(issuesOf(reply, [], asked)).toEqual(issues));

test.each<[did: string, issues: unknown[]]>([
  ['Running: make', []],
  ['ran npm test', []],
  ['used run', []],
  ['Delegating to a helper', []],
  ['Using mcp__browser__click', []],
  ['Using GenerateImage', []],
  ['search_replace', []],
  ['bash', []],
  [ACCIONES_INCOMPLETAS, []],
  ['Editing a.ts', [RUN]],
  ['edited files', [RUN]],
  ['used write_file', [RUN]],
  ['Reading a.ts', [EDIT, RUN]],
  ['used read_file', [EDIT, RUN]],
  ['Using a skill', [EDIT, RUN]],
])('an agent whose program tells %j', (did, issues) =>
  expect(issuesOf('He arreglado el fichero y las pruebas pasan.', [did])).toEqual(issues),
);

test('work of directives is no invention', () => {
  expect(issuesOf('He añadido la tarjeta al tablero.', [], '', { appActions: ['added a Kanban card'] })).toEqual([]);
  expect(issuesOf('He lanzado la tarea en la web.', [], '', { appActions: ['routed a task to “Web”'] })).toEqual([]);
});

test('the task of a card orders work, whatever its frame says', () => {
  const card = { id: 'k', title: 'Parser', content: 'Falla con líneas vacías', priority: 'none' } as never;
  const texts = { kbLines: (content: string) => content, kbFilePaths: () => ['/tmp/a.png'] } as never;
  expect([kbTaskText(card, texts), managerTaskText(card, texts)].map(ordersWork)).toEqual([true, true]);
});
