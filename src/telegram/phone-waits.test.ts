// What a phone can do about messages that wait behind a task which was left half done.
import { expect, test } from 'vitest';
import { answers, LIMIT, newWorld, openPage, type Page } from '../../test/phones.ts';
import { MINUTE } from '../base/durations.ts';
import { waits } from './waits.ts';

/**
 * Something has already been done, and doing it again is not safe. A task that fails with this is
 * left half done instead of being repeated by itself.
 */
const ACTED = { actions: ['Running: cp -r datos copia'], safeToReplay: false as const };
const COPY = 'Copia la carpeta';
const DELETE = 'Borra todo';
/**
 * Empty for an idle chat, so that the tasks of a finished turn do not pass for work under way.
 */
const worksOn = ({ chat }: Page) => (chat.panel.busy ? chat.panel._turnTaskUsers?.map(({ content }) => content) : []);

/** The copy has failed halfway, and the phone's order to delete waits behind it. */
async function halfDone(from: 'say' | 'write') {
  const world = newWorld();
  const page = await openPage(world);
  await page.say('Pinta la valla');
  await page.reply('Pintada.', ACTED);
  await page.pass(MINUTE);
  await page[from](COPY);
  await page.say(DELETE);
  await page.asked.at(-1)?.fail(LIMIT, ACTED);
  await page.pass(3 * waits.nextReplies);
  expect(answers(world).at(-1)).toMatch(/^⏸ En espera.*«continúa».* o envía otra vez lo que/);
  return { world, page };
}

// The deletion starts only after the copy has been answered, whether the copy was ordered on the
// phone or at the computer.
test.each(['say', 'write'] as const)(
  'a phone that was told so has the task go on by "continúa", wherever that came from (%s)',
  async (from) => {
    const { page } = await halfDone(from);
    await page.say('continúa');
    expect(worksOn(page)).toEqual([COPY]);
    await page.reply('Copiada.', ACTED);
    expect(worksOn(page)).toEqual([DELETE]);
  },
);

test('what waits begins when its phone sends it again, and is done once', async () => {
  const { page } = await halfDone('say');
  await page.say('Barre el patio');
  await page.reply('Barrido.', ACTED);
  await page.pass(MINUTE);
  // That is about the yard now.
  await page.say('continúa');
  expect(worksOn(page)).toEqual(['continúa']);
  await page.reply('No queda nada en el patio. ¿Algo más?');
  await page.pass(MINUTE);
  await page.say(DELETE);
  // The same text sent again takes the place of the waiting message: it runs now, and the queue is
  // empty instead of holding a second deletion.
  expect([worksOn(page), page.chat.panel.queue]).toEqual([[DELETE], []]);
  await page.reply('Borrada.', ACTED);
  await page.say(COPY);
  await page.reply('Copiada.', ACTED);
  await page.pass(MINUTE);
  // Sending the copy again has settled the half-done one too: nothing runs or waits any more.
  expect([worksOn(page), page.chat.panel.queue]).toEqual([[], []]);
});

// All three orders came from the computer, but the phone's "continúa" makes their outcomes its
// business: two answers, then a ⚠ message for the one that fails again.
test('a phone hears of each task that its "continúa" takes up', async () => {
  const world = newWorld();
  const page = await openPage(world);
  for (const order of [COPY, DELETE, 'Barre el patio']) {
    await page.write(order);
    await page.asked.at(-1)?.fail(LIMIT, ACTED);
  }
  await page.say('continúa');
  for (const text of ['Copiada.', 'Borrada.']) {
    await page.pass(1000);
    await page.reply(text, ACTED);
  }
  await page.pass(1000);
  await page.asked.at(-1)?.fail(LIMIT, ACTED);
  await page.pass(3 * waits.nextReplies);
  expect(answers(world)).toEqual(['Copiada.', 'Borrada.', expect.stringMatching(/^⚠/)]);
});
