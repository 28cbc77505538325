import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import { parseJson } from '../../../base/json.ts';

const openPage = chatPages();

/** The language itself fails to make a text of it. */
const TRAP = { toString: 0 };

const FIELDS = [
  ...['title', 'content', 'priority', 'model', 'agentConvId', 'agentTitle', 'workspaceId', 'workspaceName'],
  ...['revisarMotivo', 'images', 'doneAnswer', 'waitingForUser', 'executionId', 'runState', 'updatedAt', 'createdBy'],
];

/** Cards with each value in each field. */
const ODD: Record<string, unknown>[] = FIELDS.flatMap((name) =>
  [7, true, null, ['x'], TRAP, '<b>"x y'].map((value) => ({ [name]: value })),
);

const CARDS = [
  ...ODD,
  ...['text', 'rk', 'rkPend'].map((name) => ({ doneAnswer: { text: 'Hecho', [name]: TRAP } })),
  { updatedAt: 253_402_300_799_999, createdAt: -1, nudgeAfter: 1e300 },
  // The browser needs minutes to lay it out.
  { title: 'a'.repeat(400_000) },
];

const DOCUMENT = {
  boards: [
    {
      id: 'b',
      name: TRAP,
      cols: [{ id: 'waiting' }, { id: 'x', title: TRAP, color: TRAP }, { id: 'done', title: 7 }, null],
      cardOrder: { done: CARDS.map((_card, at) => `k${at}`), x: 'k1' },
      cards: Object.fromEntries(CARDS.map((card, at) => [`k${at}`, card])),
    },
    { id: 'b', name: 2026 },
  ],
  templates: [{ title: TRAP }, { title: 'Dos', agentTitle: 7 }, null],
  tombstones: 'x',
  activeId: TRAP,
};

test('a damaged board opens with all its cards, and nothing of them is lost', async () => {
  const { page, inside, stored } = await openPage({ stored: { kanban: JSON.stringify(DOCUMENT) } });
  const errors: string[] = [];
  page.on('pageerror', ({ message }) => errors.push(message));
  const drawn = () => page.locator('#kbBoard .kb-card-title').count();
  await page.click('#tbKanban');
  await expect.poll(drawn).toBe(CARDS.length);

  await inside.evaluate(({ app }) => app.neighbours.board.save());
  await expect.poll(async () => (await stored('kanban')).version).toBe(3);
  const { boards, templates, tombstones } = await stored('kanban');
  const told = (value: unknown) => (typeof value === 'string' ? (parseJson(value) ?? value) : value);
  const kept = ODD.map((card, at) =>
    Object.fromEntries(Object.keys(card).map((name) => [name, told(boards[0].cards[`k${at}`][name])])),
  );
  expect(kept).toEqual(ODD);
  expect([boards[1].name, templates.length, tombstones]).toEqual(['2026', 2, undefined]);

  // Each is opened from a message, the live card and what a message remembers of one, which closes the one before it.
  await inside.evaluate(({ board }, odd) => {
    odd.forEach((snapshot, at) => {
      for (const id of [`k${at}`, 'gone']) {
        board.boardView.kbEmbedEl(id, snapshot as never, 'x')?.dispatchEvent(new MouseEvent('dblclick'));
      }
    });
  }, ODD);
  await page.keyboard.press('Escape');
  await page.click('#kbProjects');
  await page.locator('.kb-tpl-name').getByText('Dos').click();
  await expect.poll(drawn).toBe(CARDS.length + 1);
  expect(errors).toEqual([]);
});
