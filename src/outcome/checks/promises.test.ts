/*
 * Pins down which replies count as an empty promise of later work. Bare replies go through
 * promisesLater first, which sees nothing but the words. Then verdictOn gets similar sentences
 * together with the user's request and the recorded actions, since either can excuse them. Last, a
 * runner plays a turn through, to show that a refused promise brings the agent a second request.
 * Accepted and refused replies stand against each other, so a pattern widened for one table may
 * break another.
 */
import { expect, test } from 'vitest';
import { openRunner } from '../../../test/runner.ts';
import type { RanTurn } from '../../turns/records.ts';
import type { Evidence } from '../reply-outcome.ts';
import { promisesLater } from './promises.ts';
import { verdictOn } from './verdict.ts';

test.each([
  // What it quotes
  'He puesto en la tienda el texto «Te avisaremos por correo cuando haya existencias».',
  "El mensaje nuevo es 'Te aviso cuando termine'.",
  'The button now says “I’ll let you know when it’s ready”.',
  '> Te aviso cuando termine.\n\nEso dijo Luis ayer.',
  '| Clave | Texto |\n|---|---|\n| aviso | Te avisaré cuando termine |',
  '`Te aviso cuando termine` es la cadena que falta por traducir.',
  // What it has written for others
  'Aquí tienes el correo:\n\nHola, Ana:\n\nLlego un poco tarde. Te avisaré al salir.\n\nUn abrazo,\nLuis',
  '¡Hola, Javier!\n\nTu pedido está en camino. Te aviso en cuanto esté listo.\n\nUn saludo',
  "Here's the draft for Tom:\n\nThe parts are on their way. I'll let you know when they are ready.",
  "Dear Ms Smith,\n\nWe have your order. I'll write as soon as it's ready.\n\nKind regards,\nLuis Gil",
  'En inglés: I’ll let you know when the meeting is over.',
  'Los textos del bot:\n- inicio: ¡Voy!\n- espera: Te aviso cuando termine',
  // What waits for the user
  'Cuando me confirmes el color, sigo con la portada.',
  'Me falta tu DNI. Cuando lo subas, sigo con la solicitud y te aviso cuando esté lista.',
  'Pásame la clave y te aviso cuando termine la copia.',
  'Si te parece bien, lanzo la migración esta noche y te aviso cuando termine.',
  "Run the script; when it finishes, paste the output here and I'll continue.",
  "I'll wait for your answer before I delete anything.",
  "If you like it, I'll start the migration tonight and let you know when it's done.",
  'Opciones:\n1. La lanzo ahora y sigo cuando termine.\n2. Esperamos al lunes.\n\n¿Cuál prefieres?',
  "The plan: run the migration; once it finishes, I'll check the indexes. Shall I go ahead?",
  // How it always works, and what it says now
  'De acuerdo. A partir de ahora te aviso cuando termine cada tarea.',
  "Understood. From now on I'll tell you when each task is done.",
  'Te aviso: cuando termine el descuento, el plan cuesta el doble.',
  'Te informo de que el plan se renueva cuando acabe el mes.',
  "I'll tell you why: when the trial ends, the plan renews.",
  'No te avisaré cuando termine, porque nada me despierta.',
  "I can't tell you when it's done: nothing wakes me. See build.log.",
  "Good luck with the exam! I'll be here when it's over.",
  // What others do
  'La aplicación te avisa cuando termine la descarga.',
  'El servidor se reinicia solo y seguirá con la cola cuando termine la actualización.',
  'The server restarts by itself and will continue with the queue once the update is done.',
  'The uptime monitor will notify the on-call engineer.',
  'The webhook will notify me@example.com, as you wanted.',
  'Ana dice que te avisará cuando esté lista.',
  "Tom says he'll let you know when it's done.",
  // What only sounds like work
  'La tarjeta está en proceso. Cuando termine el mes, revisa la factura.',
  'Te escribo el cartel para cuando esté lista la obra.',
  'Code review:\n- `notify()` runs when the job is done, but not if it fails.',
  'Avísame cuando termine la reunión y lo vemos.',
  'Sigo pensando que conviene cambiar de proveedor cuando acabe el contrato.',
  'Un pitido continuo al terminar el arranque indica un fallo de la memoria.',
  'Vuelve a probar en unos minutos.',
  'Todo está en verde: 214 pruebas pasan.',
])('promises nothing: %s', (reply) => expect(promisesLater(reply)).toBe(false));

test.each([
  'He lanzado la compilación. Te aviso cuando termine.',
  'Te lo confirmo en cuanto las pruebas estén listas.',
  'TE AVISARE CUANDO TERMINE',
  'La copia tardará una hora. Te avisaré.',
  'En cuanto acabe la descarga, sigo con la instalación.',
  'Al terminar la migración te confirmo que todo está bien.',
  'Está instalándose. Vuelvo en unos minutos con el resultado.',
  'El despliegue tarda. Te mantengo informado.',
  'Seguiré vigilando el despliegue.',
  'He lanzado esto:\n\n```\nnpm run build &\n```\n\nTe aviso cuando termine.',
  'Cambios:\n- El color\n- El pie\n\nTe digo el resultado cuando terminen las pruebas.',
  "The build is running. I'll let you know when it's done.",
  'The tests are still running; I’ll report back. Let me know if you need anything else!',
  "Once the build finishes, I'll deploy it.",
  "I'll wait for the build and then publish.",
  "I'll get back to you in a few minutes.",
  'The job runs in the background, and the monitor will notify me.',
])('promises what nobody keeps: %s', (reply) => expect(promisesLater(reply)).toBe(true));

// Taken alone, "Te aviso cuando esté listo." is a promise to promisesLater. With no actions as
// evidence, only the request can excuse it here: the user wanted a text, and the reply is that
// text.
test.each([
  ['Más corto', 'Te aviso cuando esté listo.'],
  ['Ponlo más amable', 'Hola, Marta. Te escribiré en cuanto esté listo el pedido. ¡Gracias!'],
  ['Otra versión', 'Hola, Marta. Te aviso cuando termine el pedido.'],
  ['Now in English', "Hi Marta, I'll let you know when the order is ready."],
  ['Dile a Ana que aún no está', 'Aún no está. Te aviso en cuanto esté listo.'],
  ['Crea el texto para el contestador', 'Ahora no puedo atender. Te escribo en cuanto termine la reunión.'],
  ['Create an out-of-office reply', "I'm away until the 15th. I'll get back to you when I return."],
  ['Make a song', "I'll come home when the war is over,\nI'll sing when the night is done."],
  ['Create a tagline', 'I will build what others dream.'],
  ['Crea un propósito de año nuevo', 'Voy a escribir una página al día.'],
  ['Simula que eres mi casero', 'No pienso bajar el alquiler. Te escribo cuando acabe el contrato.'],
  ['I want to learn guitar', "Start with E minor. Once that's done, I'll show G major."],
])('%j is answered by the words themselves: %s', (asked, reply) =>
  expect(verdictOn(reply, { actions: [], appActions: [] }, asked, []).issues).toEqual([]),
);

test.each([
  ['Crea un informe', 'Voy a crearlo. Te aviso cuando termine.'],
  ['Vale', 'Lanzo la copia. Te aviso cuando termine.'],
  ['Compila la web. No pares hasta que termine', 'Te aviso cuando termine.'],
  ['Crea un correo y publica la web', 'Te aviso cuando termine.'],
  ['Create a post', "Understood! I'll write it now."],
])('%j is not answered by a promise: %s', (asked, reply) =>
  expect(verdictOn(reply, { actions: [], appActions: [] }, asked, []).ok).toBe(false),
);

test.each([
  ["Fix the login, but don't deploy it until QA is done", "Fixed. I'll deploy it once QA is done."],
  ['No la publiques hasta que acabe la revisión', 'De acuerdo. La publicaré y te aviso cuando acabe la revisión.'],
])('an agent that was told to wait is not sent on: %s', (asked, reply) =>
  expect(verdictOn(reply, { actions: ['Editing a.ts'], appActions: [] }, asked, []).issues).toEqual([]),
);

/**
 * The "&" leaves the build running after the command returns. This action alone keeps no promise:
 * it is excused below only together with goesOn, and sent on in the last table without it.
 */
const BUILD = ['Running: npm run build &'];

// Each row names only what should keep the promise, and the spread fills in empty lists for the
// rest. Where the request is empty, the evidence has to do it alone; where the evidence is empty,
// the request does. In the last row holdsPromise finds "te aviso cuando termine" in the user's own
// words.
test.each<[what: string, reply: string, asked: string, evidence: Partial<Evidence>]>([
  [
    'another agent',
    'Se lo he pasado a Ana. Te aviso cuando termine.',
    '',
    { appActions: ['sent a message to another agent'] },
  ],
  ['a loop', 'Te aviso cuando acabe la oferta.', 'Vigila el precio', { appActions: ['created loop “Precio”'] }],
  ['the next piece of counted work', 'Van 12 de 40. Te aviso cuando termine.', '', { actions: BUILD, goesOn: true }],
  ['a directive', 'Voy a crearla.', 'Crea una regla', { appActions: ['added rule “Breve”'] }],
  ['its reader, as the text that was wanted', 'Llego tarde. Te aviso cuando acabe.', 'Escribe un mensaje para Ana', {}],
  ['its reader, as a better text', 'Te avisaré cuando acabe.', 'Mejora esto: te aviso cuando termine', {}],
])('a promise that is kept by %s', (_whom, reply, asked, evidence) =>
  expect(verdictOn(reply, { actions: [], appActions: [], ...evidence }, asked, []).issues).toEqual([]),
);

// The last row has a directive in its text and no recorded action, and is sent on all the same:
// writing a directive does not yet keep the promise.
test.each<[reply: string, did: Partial<RanTurn>]>([
  ['He lanzado la compilación. Te aviso cuando termine.', { actions: BUILD, safeToReplay: false }],
  ["I'll let you know when it's done.", { actions: BUILD, safeToReplay: false }],
  ['Te aviso cuando termine.\n@@ZUV:loop_create:e30=@@', {}],
])('whose agent promises to report later is sent on with its work: %s', async (reply, did) => {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat();
  await opened.write(chat, 'Publica la web');
  // Were there no first request, the optional call would do nothing, and the count below would
  // fail instead.
  await opened.asked[0]?.answer(reply, did);
  expect(opened.asked).toHaveLength(2);
  // The order to go on has to be the last message of the new request, after the talk so far.
  expect(opened.asked[1]?.request.messages?.at(-1)?.content).toContain('CONTINUE NOW');
});
