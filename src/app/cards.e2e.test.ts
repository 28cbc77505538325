// Cards that get done, in the whole application: the board, the chats of its agents, their programs and the disk.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { answered, goTo, write, written } from '../../test/at-desk.ts';
import { boardOf, cardOf, places, putBoard, storedBoard } from '../../test/board-file.ts';
import { chatFile } from '../../test/conversations.ts';
import { setDesk } from '../../test/desk.ts';
import { isRunning } from '../../test/processes.ts';
import type { Step } from '../../test/standins/index.ts';
import { card, task } from '../../test/tasks.ts';
import { createWorld, type World } from '../../test/world.ts';
import { HOUR, MINUTE } from '../base/durations.ts';
import type { ChatMessage } from '../conversations/records.ts';

/**
 * Ties a card to the chat a that worldWith sets up.
 */
const AGENT = { agentConvId: 'a', agentTitle: 'Chat a' };

/**
 * The end of an agent's answer as the board reads it. For k1 and Muro azul it gives three lines:
 * the words, the mark that k1 is done, and the summary with the same words.
 */
const closing = (id: string, words: string) => `${words}\n@@ZUV:kanban_done:[${id}]@@\n@@ZUV:summary:${words}@@`;

const says = (text: string): Step => ({ do: 'say', text });

/**
 * Own messages replace those of the ready-made chat just when they are given; otherwise its own
 * stay.
 */
function worldWith(columns: Parameters<typeof boardOf>[0], messages?: ChatMessage[]): World {
  const world = setDesk(createWorld(), { uno: ['a'] }, [{ ...answered('a'), ...(messages && { messages }) }]);
  putBoard(world, boardOf(columns));
  return world;
}

const cardsOn = (world: World) => storedBoard(world).value.boards[0]?.cards;

const turns = ({ claude }: World) => claude.runs('turn');

/**
 * Looks at the turn that started last, so an earlier turn at the same gate does not count.
 */
const atGate = (world: World, name: string) => expect.poll(() => turns(world).at(-1)?.waitingAt).toBe(name);

const cardAt = (page: Page, id: string) => page.locator(`#kbBoard [data-id=${id}]`);

/**
 * Starts the cards one after another, in the order of the ids.
 */
async function play(page: Page, ...ids: string[]): Promise<void> {
  for (const id of ids) {
    await cardAt(page, id).hover();
    await cardAt(page, id).locator('.kb-card-play').click();
  }
}

async function dragToPlanned(page: Page, id: string): Promise<void> {
  await cardAt(page, id).locator('.kb-card-title').hover();
  await page.mouse.down();
  await page.hover('#kbBoard [data-col=waiting] .kb-col-body', { force: true });
  await page.mouse.up();
}

test('two cards of one title share a new agent, also when every process is killed', async () => {
  const own = { title: 'Pinta el muro', workspaceId: 'uno' };
  const world = worldWith({ waiting: [cardOf('k1', own), cardOf('k2', own)] });
  const first = await startApp({ world });
  // The first turn has already changed a file when it stops at the gate, and it keeps the second
  // card waiting in the queue.
  world.claude.script([
    { do: 'edit', path: 'muro.svg' },
    { do: 'gate', name: 'k1' },
  ]);
  await first.page.click('#tbKanban');
  await play(first.page, 'k1', 'k2');
  await atGate(world, 'k1');
  // The queue must be in storage before the kill, or the restart would know nothing of k2.
  await expect.poll(() => first.page.evaluate(() => localStorage.getItem('panelQueues'))).toContain('k2');
  await written(first.page);
  await first.kill();
  // A negative number addresses the whole process group, so the CLI dies along with the children
  // in its group. Killing the application alone is not enough here.
  process.kill(-(turns(world)[0]?.pid ?? 0), 'SIGKILL');

  world.claude.script([says(closing('k1', 'Muro azul'))], [says(closing('k2', 'Muro verde'))]);
  const { page } = await startApp({ world });
  const rk = expect.stringContaining('|');
  // The restarted application has to repeat the cut turn and then work off the queue, so the poll
  // gets 30 seconds.
  await expect
    .poll(() => cardsOn(world), { timeout: 30_000 })
    .toMatchObject({
      k1: { column: 'done', doneAnswer: { text: 'Muro azul', rk } },
      k2: { column: 'done', doneAnswer: { text: 'Muro verde', rk } },
    });
  const chats = chatFile(world).chats();
  // Three turns: the one that was cut, its repeat for k1, and the one for k2. A single new chat
  // means that the second card joined the agent of the first.
  expect([turns(world).length, chats.map(({ title }) => title)]).toEqual([3, ['Chat a', 'Pinta el muro']]);

  // What is accepted on the card is accepted in the chat, and the other way round.
  await page.click('#tbKanban');
  await cardAt(page, 'k2').locator('.kb-resp-toggle').click();
  const check = cardAt(page, 'k2').locator('.kb-resp-check');
  // The first click accepts the answer on the card. The button in the chat is then found by its
  // reviewed class, and clicking it must clear the mark on the card again.
  await check.click();
  await goTo(page, 'uno');
  await page.locator('.panel .app-action.reviewed', { hasText: 'Muro verde' }).click();
  await page.click('#tbKanban');
  await expect.poll(() => check.getAttribute('aria-pressed')).toBe('false');
});

test('a turn for three cards outlives the stop of one, and a card that is dragged out ends its turn', async () => {
  const ids = ['k1', 'k2', 'k3'];
  const world = worldWith({ progress: ids.map((id) => card(id, AGENT)) }, [task('Haz las tres', { kbCardIds: ids })]);
  // One answer delivers all three cards, k1 included, even though k1 is stopped before the answer
  // comes.
  const deliveries = ids.map(
    (id) => `@@ZUV:delivery:[${id}]@@\nHecha: ${id}\n@@ZUV:end_delivery@@\n@@ZUV:kanban_done:[${id}]@@`,
  );
  world.claude.script([{ do: 'gate', name: 'three' }, says(deliveries.join('\n'))], [{ do: 'gate', name: 'one' }]);
  const { page } = await startApp({ world });
  await atGate(world, 'three');
  await page.click('#tbKanban');
  await cardAt(page, 'k1').click({ button: 'right' });
  // Stopping one card of a shared turn must not kill the turn, as k2 and k3 still depend on it.
  await page.getByRole('menuitem', { name: 'Detener esta tarea' }).click();
  await page.getByText('Parada: su agente terminará el turno en curso').waitFor();
  world.claude.open('three');
  // The delivery for k1 is ignored and it stays where it was. The other two may finish in either
  // order, hence the digits left open in the pattern.
  await expect.poll(() => places(page)).toMatch(/En proceso: k1 \| Para revisar: \| Completado: k\d k\d$/);

  await play(page, 'k1');
  await atGate(world, 'one');
  // This turn works for k1 alone, so dragging the card out ends the process itself.
  await dragToPlanned(page, 'k1');
  await expect.poll(() => isRunning(turns(world)[1]?.pid ?? 0)).toBe(false);
  await cardAt(page, 'k1').locator('.kb-card-play').waitFor();
  // Still two turns: the card went back to the plan and was not started again.
  expect([await places(page), turns(world).length]).toEqual([expect.stringMatching(/^Planificado: k1 \|/), 2]);
});

test('a card that asks goes on with the answer in its chat', async () => {
  const world = worldWith({ waiting: [cardOf('k1', AGENT)] });
  // The first answer asks the user and closes nothing; the second is kept for the turn that the
  // reply sets off.
  world.claude.script(
    [says('Me falta un dato.\n@@ZUV:await_user:[k1]:¿De qué color pinto el muro?@@')],
    [says(closing('k1', 'Muro azul'))],
  );
  const { page } = await startApp({ world });
  await page.click('#tbKanban');
  await play(page, 'k1');
  await cardAt(page, 'k1').getByText('¿De qué color pinto el muro?').waitFor();
  // The pill on the card leads to the agent's chat, where the answer is written like any other
  // message.
  await cardAt(page, 'k1').locator('.kb-agent-pill').click();
  await write(page, 0, 'Azul');
  await page.click('#tbKanban');
  await expect.poll(() => places(page)).toMatch('Completado: k1');
  expect(turns(world)).toHaveLength(2);
});

test('a card that rests is left alone until then, also after a restart', async () => {
  // The card may be nudged two hours from now at the earliest.
  const rest = { restCount: 1, nudgeAfter: Date.now() + 2 * HOUR };
  const world = worldWith({ progress: [card('k1', { ...AGENT, ...rest })] });
  world.claude.script([says(closing('k1', 'Muro azul'))]);
  const { page } = await startApp({ world });
  // The clock is taken over first and the page loaded again, so that its timers are set on the
  // false time. The reload is also the restart of the page.
  await page.clock.install();
  await page.reload();
  await page.waitForSelector('.panel');
  // Time may move once no panel is still waiting for its chat to load.
  await page.waitForFunction(() => window.zuv.chatState.panels.every(({ _layoutConvId }) => !_layoutConvId));
  // fastForward jumps and fires a due timer at most once. The ten minutes of runFor then let
  // repeating timers tick normally, so each pass takes ten minutes more than its argument.
  const pass = async (ms: number) => {
    await page.clock.fastForward(ms);
    await page.clock.runFor(10 * MINUTE);
  };
  await pass(1.5 * HOUR);
  // 1 h 40 min have passed, short of the two hours, and the card has not been checked on.
  expect(cardsOn(world)?.k1).not.toHaveProperty('verifyCount');
  // Another 40 minutes make 2 h 20 min, so the rest is over and one turn finishes the card.
  await pass(HOUR / 2);
  await expect.poll(() => cardsOn(world)?.k1?.column).toBe('done');
  expect(turns(world)).toHaveLength(1);
});
