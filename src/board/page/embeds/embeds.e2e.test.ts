import { expect, test } from 'vitest';
import { putCards } from '../../../../test/card-editor.ts';
import { chatPages } from '../../../../test/chat-page.ts';
import type { CardSnapshot } from '../../../conversations/card-fields.ts';
import type { KanbanCard } from '../../records.ts';

const openPage = chatPages();

/** A message with the card k1, which is on the board when `card` is given. */
async function open(card: Partial<KanbanCard> | null, snapshot: CardSnapshot | null = null) {
  const opened = await openPage(['a']);
  const { page, inside } = opened;
  if (card) await putCards(inside, { waiting: [{ id: 'k1', ...card }] });
  await inside.evaluate(({ chat, conversations }, snapshot) => {
    const [panel] = conversations.chatState.panels;
    if (panel) chat.addMsg(panel, 'user', 'El encargo', [], 'k1', snapshot);
  }, snapshot);
  const embed = page.locator('.kb-embed');
  return {
    ...opened,
    embed,
    /** The embed's title, text, chips and sign. */
    shown: () => embed.evaluate(({ children }) => [...children].map(({ textContent }) => textContent).join(' | ')),
  };
}

const SNAPSHOT = { title: 'Pintar la valla', content: '<p>De <b>verde</b></p>', agentTitle: 'Casa' };

test('a card in a message follows the one on the board, outlives it, and keeps nothing after the purge', async () => {
  const { page, inside, embed, shown } = await open({ ...SNAPSHOT, priority: 'high' }, SNAPSHOT);
  expect(await shown()).toBe('Pintar la valla | De verde | 🤖 CasaAlta | ');

  await inside.evaluate(({ app, board }) => {
    const document = board.bootPorts.board();
    const [one] = document.boards;
    Object.assign(one?.cards.k1 ?? {}, { title: 'Pintar', content: '' });
    app.neighbours.cards.kbCardWorking = () => true;
    board.boardView.refreshKbAgentPills();
  });
  await expect.poll(shown).toBe('Pintar | 🤖 CasaAlta | ');
  expect(await embed.locator('.kb-embed-st.running').count()).toBe(1);
  expect(await page.getByRole('button', { name: /^Pintar .*Trabajando…$/ }).count()).toBe(1);

  await inside.evaluate(({ board }) => {
    const [one] = board.bootPorts.board().boards;
    one?.cardOrder.waiting?.pop();
    delete one?.cards.k1;
    board.boardView.refreshKbAgentPills();
  });
  await expect.poll(() => embed.locator('.running').count()).toBe(0);
  expect(await shown()).toBe('Pintar | 🤖 CasaAlta | ');
  await embed.dblclick();
  expect(await page.locator('#kbEdTitle').inputValue()).toBe('Pintar la valla');
  await page.keyboard.press('Escape');

  await inside.evaluate(({ board }) => board.bootPorts.kbAplicaPurga(['k1']));
  expect(await shown()).toBe('Tarjeta borrada |  | ');
  await embed.dblclick();
  expect(await page.locator('#kbEdContent').textContent()).toBe('');
});

test('a deleted card is opened with what may be shown of it, and no more', async () => {
  const content = [
    '<p style="color: red" onclick="a()">Texto</p>',
    '<script>b()</script>',
    '<a href="javascript:c()" class="x">uno</a><a href=" HTTPS://a.es" target="x">dos</a>',
    '<table><tbody><tr><td colspan="2">celda</td></tr></tbody></table>',
    '<img src="data:text/html,x" onerror="d()" alt="e">',
    `${'<font>'.repeat(25)}hondo${'</font>'.repeat(25)}${'<big>'.repeat(26)}perdido`,
  ].join('');
  const { page, embed } = await open(null, { title: 'Pintar', content });
  await embed.click();
  expect(await page.locator('#kbEdContent').innerHTML()).toBe(
    '<p>Texto</p>b()<a>uno</a><a href=" HTTPS://a.es">dos</a>' +
      '<table><tbody><tr><td>celda</td></tr></tbody></table><img alt="e">hondo',
  );
});

test('a card in the queue can be read like any other, and its time keeps off the edge', async () => {
  const { page, inside } = await open(SNAPSHOT);
  await inside.evaluate(({ chat, conversations }) => {
    const [panel] = conversations.chatState.panels;
    if (panel) chat.addMsg(panel, 'user', 'El encargo', [], 'k1', undefined, Date.now()).classList.add('queued');
  });
  const [opacity, distance] = await page.locator('.queued').evaluate((bubble) => {
    const time = document.createRange();
    time.selectNodeContents(bubble.querySelector('.msg-ts') ?? bubble);
    const embed = bubble.querySelector('.kb-embed') ?? bubble;
    return [getComputedStyle(embed).opacity, bubble.getBoundingClientRect().right - time.getBoundingClientRect().right];
  });
  expect(opacity).toBe('1');
  expect(distance).toBeGreaterThan(6);
});
