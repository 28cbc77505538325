import { expect } from 'vitest';
import type { Board } from '../src/board/records.ts';
import { boardWritten, putCards } from './card-editor.ts';
import { chatPages } from './chat-page.ts';

export const FOUR = 'waiting: a b c d | progress: x y z';

/**
 * Call it once in a test file. It gives a way to open a board that may be painted anew at any moment of what the user
 * does. Boards are written as "column: card card | …".
 */
export function paintedBoards() {
  const openPage = chatPages();

  return async (places: string) => {
    const opened = await openPage({
      panels: ['a'],
      chats: [
        { id: 'a', title: 'Diseño' },
        { id: 'b', title: 'Textos' },
      ],
    });
    const { page, inside } = opened;
    const columns = places.split(' | ').map((place) => {
      const [colId = '', ids = ''] = place.split(': ');
      return [colId, ids.split(' ').map((id) => ({ id }))] as const;
    });
    await putCards(inside, Object.fromEntries(columns));
    await inside.evaluate(({ app, conversations }) => {
      const stopped: unknown[] = [];
      Object.assign(window, { stopped });
      app.neighbours.cards.kbStopCard = (card, options) => void stopped.push([card.id, options]);
      conversations.showView('kanban');
    });

    const card = (title: string) => page.locator('#kbBoard .kb-card', { hasText: title });
    return {
      ...opened,
      card,
      /** Changes the board as another agent or another device does. `change` gets the board, by its text. */
      async repaint(change = (_board: Pick<Board, 'cardOrder' | 'cards' | 'cols'>) => {}) {
        await inside.evaluate(({ board }, change) => {
          new Function('board', `(${change})(board)`)(board.bootPorts.board().boards[0]);
          board.repaintIfShown();
        }, String(change));
      },
      /** What the document holds. What the screen shows must be the same, with nothing left over. */
      async places() {
        const stored = await inside.evaluate(({ board }) => {
          const one = board.bootPorts.board().boards[0];
          return one?.cols.map(({ id, title }) => [
            title,
            one.cardOrder[id]?.map((cardId) => one.cards[cardId]?.title ?? `${cardId}?`),
          ]);
        });
        const shown = await page.$$eval('#kbBoard > *', (columns) =>
          columns.map((column) => [
            column.querySelector('.kb-col-title')?.textContent,
            [...column.querySelectorAll('.kb-col-body > *')].map(
              (card) => card.querySelector('.kb-card-title')?.textContent,
            ),
          ]),
        );
        expect(shown).toEqual(stored);
        expect(await page.locator('.kb-drag-layer, .kb-col-drag, .kb-lifted, .drop-hot').count()).toBe(0);
        return stored?.map(([title, cards]) => `${title}: ${(cards as string[]).join(' ')}`.trim()).join(' | ');
      },
      /** The cards whose work was to be stopped, each with how. */
      stopped: () => inside.evaluate(() => Reflect.get(window, 'stopped')),
      selected: () => page.locator('#kbBoard .kb-card.selected .kb-card-title').allTextContents(),
      /** Waits until a title that has lost the focus is in the document. */
      async stored(title: string) {
        const titles = () =>
          inside.evaluate(({ board }) =>
            Object.values(board.bootPorts.board().boards[0]?.cards ?? {}).map(({ title }) => title),
          );
        await expect.poll(titles).toContain(title);
        await boardWritten(inside);
      },
      async press(title: string) {
        // It waits until the cards have been laid out, which moves them.
        await card(title).hover({ position: { x: 30, y: 12 } });
        await page.mouse.down();
      },
      /** Moves the pointer over the upper half of a card, or of a column's free space. */
      async over(selector: string) {
        const box = await page.locator(selector).boundingBox();
        if (!box) throw new Error(`${selector} is not on the screen`);
        await page.mouse.move(box.x + 60, box.y + 4, { steps: 4 });
        await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
      },
    };
  };
}
