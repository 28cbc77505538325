import { setTimeout as pause } from 'node:timers/promises';
import { MINUTE } from '../src/base/durations.ts';
import type { Conversation } from '../src/conversations/records.ts';
import { inWindow, type Running } from '../test/bench/window.ts';
import { said } from '../test/conversations.ts';
import type { Step } from '../test/standins/index.ts';
import { openTestKit } from './scratch.ts';
import { setUp } from './setup.ts';

const PICTURE = 'docs/telvano.png';
const SIZE = { width: 1440, height: 900 };
/** Between two agents that go on working, so that each has come to another point. */
const APART = 9_000;

/** The agent takes its time, and some tokens. */
const worksFor = (seconds: number, output: number): Step[] => [
  { do: 'delay', ms: seconds * 1000 },
  { do: 'usage', input: 310, cached: 9000, output },
];

interface Chat {
  /** What was asked and answered some minutes ago. */
  before?: [question: string, answer: string];
  task: string;
  work: Step[];
  /** What the agent answers; absent while it is still at work. */
  answer?: string;
}

/** One panel each, in the order of the screen. */
const CHATS: Chat[] = [
  {
    task: 'El buscador no encuentra «café» si alguien escribe «cafe».',
    work: [{ do: 'edit', path: 'src/buscador.ts' }, ...worksFor(7, 420)],
    answer: `Ya lo encuentra. La búsqueda pasa por alto **tildes y mayúsculas**:

- \`src/buscador.ts\` compara los textos sin ellas.
- Las pruebas pasan, también las dos nuevas.
@@ZUV:summary:El buscador pasa por alto las tildes@@`,
  },
  {
    before: [
      '¿Cuánto tarda un pedido a Canarias?',
      'Entre 4 y 6 días: sale el mismo día, y la aduana suele tardar dos.',
    ],
    task: 'Pon ese plazo en la página de cada producto.',
    work: [{ do: 'edit', path: 'src/producto.html', meanwhile: [{ do: 'hang' }] }],
  },
  {
    task: '¿Qué se ha vendido más esta semana?',
    work: [{ do: 'read', path: 'datos/pedidos.csv' }, ...worksFor(3, 130)],
    answer: `El café de Colombia, como la semana pasada:

1. Café de Colombia: **84** pedidos
2. Té verde: **51**
3. Taza azul: **37**

El té ha subido un 20 %.
@@ZUV:summary:Ventas de la semana@@`,
  },
  {
    before: ['¿Está al día la copia de la base de datos?', 'Sí, la última es de esta noche, a las 3:00.'],
    task: 'Prueba a restaurarla en el servidor de ensayo.',
    work: [{ do: 'run', command: './restaurar.sh ensayo', meanwhile: [{ do: 'hang' }] }],
  },
  {
    task: 'Escribe el correo que avisa de que el pedido ha salido.',
    work: [{ do: 'edit', path: 'correos/enviado.md' }, ...worksFor(5, 260)],
    answer: `Está en \`correos/enviado.md\`:

> **Tu pedido está en camino**
>
> Hola, {nombre}: tu pedido ha salido hoy y llega el {fecha}. Gracias por comprar en la tienda.
@@ZUV:summary:Correo de envío escrito@@`,
  },
  {
    before: ['¿Por qué tarda tanto la portada?', 'Por las fotos: pesan 9 MB, y el navegador las pide todas a la vez.'],
    task: 'Redúcelas y comprueba que se siguen viendo bien.',
    work: [{ do: 'run', command: 'npm run fotos', meanwhile: [{ do: 'hang' }] }],
  },
];

function storedChats(): Conversation[] {
  const ts = Date.now() - 10 * MINUTE;
  return CHATS.flatMap(({ before }, at) => {
    if (!before) return [];
    const [question, answer] = before;
    const messages = [said(question, { ts }), said(answer, { ts, role: 'assistant' })];
    return { id: `chat${at}`, title: question, messages };
  });
}

/** Gives each agent its task. Whoever answers comes first, for only a few work at the same time. */
async function takePicture({ page, world }: Running): Promise<void> {
  await page.setViewportSize(SIZE);
  for (const isAnswered of [true, false]) {
    for (const [at, { task, work, answer }] of CHATS.entries()) {
      if (Boolean(answer) !== isAnswered) continue;
      world.claude.script(answer ? [...work, { do: 'say', text: answer }] : work);
      const panel = page.locator('.panel').nth(at);
      await panel.locator('textarea').fill(task);
      await page.keyboard.press('Enter');
      await panel.locator(answer ? '.app-action' : '.status-summary:not(.hidden)').waitFor();
      if (!answer) await pause(APART);
    }
  }
  await page.screenshot({ path: PICTURE });
}

/** Makes the picture of the first page anew: the real window with stand-in agents, in a scratch world. */
export async function run(): Promise<number> {
  const chromium = setUp('testing');
  if (!chromium) return 1;
  const panels = CHATS.map(({ before }, at) => (before ? `chat${at}` : null));
  await inWindow(await openTestKit(chromium), { Tienda: panels }, storedChats(), takePicture);
  console.log(`${PICTURE} is new.`);
  return 0;
}
