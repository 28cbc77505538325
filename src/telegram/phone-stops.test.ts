// What a phone can do after a stop at the computer.
import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { answers, LIMIT, newWorld, openPage, type Page, READS } from '../../test/phones.ts';
import { HOUR } from '../base/durations.ts';
import { waits } from './waits.ts';

/**
 * Goes below the first answer that a phone gets after a stop, and is not repeated: the second
 * answer in the first test is a bare "Lluvia".
 */
const STOPPED = '⏸ Lo que se detuvo en el ordenador sigue en espera: escribe «continúa» para retomarlo.';
/**
 * The last message of each request this page has made, in order: the words that started the turn,
 * which can differ from the task it works on.
 */
const asks = ({ asked }: Page) => asked.map(({ request }) => request.messages?.at(-1)?.content);

test.each([
  ['the phone', false],
  ['the computer', false],
  ['the phone', true],
])(
  'after a stop a phone is answered alone, until %s says "continúa"; restarted in between: %s',
  async (from, isCut) => {
    const world = newWorld();
    let page = await openPage(world);
    // Opens another page on the same world. What was stopped has to be known from what the world
    // keeps, as nothing in the old page carries over.
    const restart = async () => {
      if (isCut) page = await openPage(world);
    };
    await page.write('Copia la carpeta');
    await page.write('Borra la carpeta de pruebas');
    await page.deliver('Tarea de una tarjeta');
    await page.stop();
    await restart();
    await page.say('¿Qué tiempo hace?');
    await restart();
    await page.say('¿Y mañana?');
    await page.reply('Sol. ¿Algo más?');
    await page.reply('Lluvia');
    await restart();
    await page.pass(3 * waits.nextReplies);
    expect(answers(world)).toEqual([`Sol. ¿Algo más?\n\n${STOPPED}`, 'Lluvia']);
    // The copy was asked for once, before the stop; a page opened since has a list of its own and
    // shows none. The deletion and the card's task must not have begun in either case.
    expect(
      page.asked.filter(({ request }) => /carpeta|tarjeta/.test(request.messages?.at(-1)?.content ?? '')),
    ).toHaveLength(isCut ? 0 : 1);

    const before = page.asked.length;
    await (from === 'the phone' ? page.say('continúa') : page.write('continúa'));
    // The request says "continúa", but the turn's task is the copy that was stopped. The two that
    // waited follow in their old order, as the last check shows.
    expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Copia la carpeta']);
    for (const text of ['Copiada', 'Borrada', 'Hecha']) await page.reply(text);
    expect(asks(page).slice(before)).toEqual(['continúa', 'Borra la carpeta de pruebas', 'Tarea de una tarjeta']);
  },
);

// "Adelante" and "sigue" answer the question just asked and become tasks of their own. "continúa"
// is the word the ⏸ line told the phone to write, so there it takes up the copy. At the computer
// it goes to the question here, though in the test above, where the last answer asked nothing, it
// resumed the copy.
test.each([
  ['the phone', 'Adelante', 'Adelante'],
  ['the phone', 'sigue', 'sigue'],
  ['the phone', 'continúa', 'Copia la carpeta'],
  ['a phone that may not have got it', 'Adelante', 'Adelante'],
  ['the computer', 'Adelante', 'Adelante'],
  ['the computer', 'continúa', 'continúa'],
])('after a stop and an order from the phone that ends in a question, %s says "%s": "%s"', async (from, word, task) => {
  const page = await openPage(newWorld());
  await page.write('Copia la carpeta');
  await page.stop();
  await page.say('Prepara el informe');
  // The phone may have missed the question, but its "Adelante" still counts as the answer to it.
  if (from.startsWith('a phone')) Object.assign(page.state, { takes: 0, fault: { ambiguous: true } });
  await page.reply('Tengo el borrador. ¿Lo envío a Eva?');
  await page.pass(1000);
  await (from === 'the computer' ? page.write(word) : page.say(word));
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual([task]);
});

// Neither answer asks anything. "sigue" then stands for itself, while "continúa" reaches back past
// both to the copy.
test.each([
  ['sigue', 'sigue'],
  ['continúa', 'Copia la carpeta'],
])('after a stop and two questions from the phone, "%s" there is for "%s"', async (word, task) => {
  const page = await openPage(newWorld());
  await page.write('Copia la carpeta');
  await page.stop();
  for (const question of ['¿Qué es un índice?', '¿Y cuándo conviene?']) {
    await page.say(question);
    await page.reply('Depende.');
    await page.pass(1000);
  }
  await page.say(word);
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual([task]);
});

// The publishing question is older than the stop, so it has no claim on the word. That must hold
// both after the phone had time to hear of the stop and when it writes at once.
test.each([
  ['once the phone was told so', 3 * waits.nextReplies],
  ['when the phone has shown no answer since', 0],
])('"continúa" is for what waits %s, whatever it was asked before', async (_when, ms) => {
  const page = await openPage(newWorld());
  await page.say('¿Qué queda?');
  await page.reply('La web está lista. ¿La publico?');
  await page.write('Copia la carpeta');
  await page.say('Lee el correo');
  await page.stop();
  await page.pass(ms);
  await page.say('continúa');
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Copia la carpeta']);
});

// The phone was promised that its message would go on by itself, and the stop breaks that promise.
// It must get exactly one more message, which tells it to write "continúa".
test('a phone that was told that its message goes on by itself hears that a stop has ended that', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.write('Copia la carpeta');
  await page.asked.at(-1)?.fail(LIMIT);
  await page.say('Lee el correo');
  await page.pass(waits.nextReplies);
  await page.asked.at(-1)?.fail(LIMIT);
  await page.pass(4 * waits.nextReplies);
  expect(answers(world)).toEqual([expect.stringContaining('sigo con él en cuanto se pueda')]);
  await page.pass(3 * HOUR);
  await page.stop();
  await page.pass(4 * waits.nextReplies);
  expect(answers(world).slice(1)).toEqual([expect.stringMatching(/^⏸.*Escribe «continúa»/)]);
});

test('what a stopped task was still to read holds up no answer to a phone', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.write('¿Cuánto cobran?');
  // The reply asks to read another agent, so the task is not over when the stop comes. That open
  // reading must not hold back "Sol", which is checked without letting further time pass.
  await page.reply(READS + directive('read_agent', { chat: 'Nóminas', question: '¿Y Ana?' }));
  await page.stop();
  await page.say('¿Qué tiempo hace?');
  await page.reply('Sol');
  expect(answers(world)).toEqual([`Sol\n\n${STOPPED}`]);
});

// The ⏸ line comes with the first report only. The second ends in a plain question, so "continúa"
// now answers that one, whereas after a single report it would still mean the copy.
test('long after a stop "continúa" on the phone is a yes to what it was asked last', async () => {
  const page = await openPage(newWorld());
  await page.write('Copia la carpeta');
  await page.stop();
  for (const month of ['enero', 'febrero']) {
    await page.say(`Prepara el informe de ${month}`);
    await page.reply('Informe listo. ¿Preparo también el siguiente?');
    await page.pass(1000);
  }
  await page.say('continúa');
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['continúa']);
  await page.reply('Preparado, con todos los datos.');
  await page.pass(1000);
  // The last answer asked nothing, so the word falls back to the copy, which is still waiting.
  await page.say('continúa');
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Copia la carpeta']);
});

test.each(['Adelante', 'Sí'])(
  'after a stop "%s" answers a question on the phone, and starts nothing else',
  async (word) => {
    const page = await openPage(newWorld());
    await page.write('Copia la carpeta');
    await page.write('Borra la carpeta de pruebas');
    await page.stop();
    await page.say('Prepara el informe');
    // With this marker the task itself waits for the user, so the word goes on with "Prepara el
    // informe". A question in plain text, as in the table above, makes the word a task of its own.
    await page.reply('@@ZUV:await_user:¿Lo envío a Eva?@@');
    await page.pass(1000);
    await page.say(word);
    expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Prepara el informe']);
    await page.reply('Enviado a Eva.');
    await page.pass(3 * waits.nextReplies);
    // Even after the answer and a long wait, the word is the last thing asked: neither the copy
    // nor the deletion has begun.
    expect(asks(page).at(-1)).toBe(word);
  },
);

// Two things could be taken up here, the stopped copy and the failed report. The failure is the
// later one and goes first.
test.each(['continúa', 'sigue'])(
  'after a stop "%s" is for an order from the phone that has failed, first',
  async (word) => {
    const page = await openPage(newWorld());
    await page.write('Copia la carpeta');
    await page.stop();
    await page.say('Prepara el informe');
    await page.asked.at(-1)?.fail('Caído', { needsUser: true });
    await page.pass(1000);
    await page.say(word);
    expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Prepara el informe']);
    // The word takes up the failed order, so `told()` must not speak of a stop.
    expect(page.told()).not.toContain('stopped');
  },
);

// Follows `mayPush()` through a stop: true while the phone's order runs, false once that is
// answered, and true again after the user has written at the computer and been answered.
test('after a stop and an order from the phone the other agents can report, and nothing pushes what was stopped', async () => {
  const page = await openPage(newWorld());
  await page.write('Haz las tarjetas');
  await page.stop();
  await page.say('Pide a Web que publique');
  expect(page.mayPush()).toBe(true);
  await page.reply('Se lo he pedido.');
  await page.pass(1000);
  expect(page.mayPush()).toBe(false);
  await page.deliver('La web está publicada');
  // A report from another agent still gets its turn while pushing is barred, and that turn does
  // not lift the bar.
  await page.pass(0);
  expect(asks(page).at(-1)).toBe('La web está publicada');
  await page.reply('He visto que la web está publicada.');
  await page.pass(1000);
  expect([page.chat.panel.busy, page.mayPush()]).toEqual([false, false]);
  await page.write('Pinta la puerta');
  await page.reply('Pintada');
  await page.pass(1000);
  expect(page.mayPush()).toBe(true);
});

test('a phone that says yes to its own question after a stop has nothing else go on', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.say('¿Qué queda?');
  await page.reply('La web está lista. ¿La publico?');
  await page.write('Copia la carpeta');
  await page.write('Borra la carpeta de pruebas');
  await page.stop();
  await page.say('Adelante');
  // The copy came between the question and the yes, so `told()` has to contain the question for
  // "Adelante" to be understood.
  expect(page.told()).toContain('¿La publico?');
  await page.reply('Publicada');
  await page.pass(1000);
  // The deletion is missing from the list, and the ⏸ line still follows the answer: the yes has
  // settled the phone's question and left the stop in force.
  expect([asks(page), answers(world).at(-1)]).toEqual([
    ['¿Qué queda?', 'Copia la carpeta', 'Adelante'],
    `Publicada\n\n${STOPPED}`,
  ]);
});

// Writing at the computer lifts the stop for what waits: the deletion follows the door. "Sol" is
// answered after that, so it has no ⏸ line. The interrupted copy is not asked for again.
test('what the user writes at the computer after a stop goes on as ever, whatever his phone has said', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.write('Copia la carpeta');
  await page.write('Borra la carpeta de pruebas');
  await page.stop();
  await page.say('¿Qué tiempo hace?');
  await page.write('Pinta la puerta');
  for (const text of ['Sol', 'Pintada', 'Borrada']) await page.reply(text);
  expect([asks(page).slice(1), answers(world)]).toEqual([
    ['¿Qué tiempo hace?', 'Pinta la puerta', 'Borra la carpeta de pruebas'],
    ['Sol'],
  ]);
});

// Unlike a message written at the computer, ▶ does not lift the stop: the deletion stays where it
// is and the phone still gets the ⏸ line.
test('▶ on a card after a stop leaves the rest of the chat to "continúa", on the phone too', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.write('Copia la carpeta');
  await page.write('Borra la carpeta de pruebas');
  await page.stop();
  await page.play();
  await page.say('¿Qué tiempo hace?');
  await page.reply('Sol');
  await page.pass(3 * waits.nextReplies);
  expect([asks(page).slice(1), answers(world)]).toEqual([['¿Qué tiempo hace?'], [`Sol\n\n${STOPPED}`]]);
});

test('wherever the page dies that answers a phone after a stop, what was stopped stays so', async () => {
  // Each round has a fresh world and lets the page die one effect later. The number is part of
  // every comparison, so a failure names its round.
  for (let effects = 0; effects < 40; effects++) {
    const world = newWorld();
    const first = await openPage(world);
    await first.write('Copia la carpeta');
    await first.write('Borra la carpeta de pruebas');
    await first.stop();
    first.dieIn(effects);
    await first.say('¿Qué tiempo hace?');
    await first.reply('Sol');
    const next = await openPage(world);
    // Needed when the page died before the first "Sol" was kept. Where that one got through, this
    // must not send a second: the phone hears "Sol" once in every round.
    await next.reply('Sol');
    await next.pass(3 * waits.nextReplies);
    await next.say('¿Y mañana?');
    await next.reply('Lluvia');
    await next.pass(3 * waits.nextReplies);
    expect([effects, asks(next).filter((text) => text?.includes('carpeta'))]).toEqual([effects, []]);
    expect([effects, answers(world)]).toEqual([effects, [`Sol\n\n${STOPPED}`, 'Lluvia']]);
    await next.say('continúa');
    await next.reply('Copiada');
    // The copy is answered and the deletion follows, so the death has lost neither the stopped
    // task nor the one behind it.
    expect([effects, asks(next).at(-1)]).toEqual([effects, 'Borra la carpeta de pruebas']);
  }
});
