import { expect } from 'vitest';
import type { CardTemplate, KanbanCard } from '../src/board/records.ts';
import { chatPages } from './chat-page.ts';

type Inside = Awaited<ReturnType<ReturnType<typeof chatPages>>>['inside'];

/**
 * Puts cards into the columns of the board that is shown, each with its id as its title. From now on the disk takes
 * every save.
 */
export function putCards(inside: Inside, columns: Record<string, (Partial<KanbanCard> & { id: string })[]>) {
  return inside.evaluate(({ board, context }, columns) => {
    let gen = 0;
    const saved = () => ({ ok: true, gen: ++gen });
    Object.assign(context.api, { kbSaveSync: saved, kbSave: async () => saved(), uiSaveSync: saved });
    const document = board.bootPorts.board();
    const [one] = document.boards;
    if (!one) throw new Error('No board.');
    document.activeId = one.id;
    for (const [column, cards] of Object.entries(columns)) {
      for (const card of cards) {
        const fields = { title: card.id, content: '', column, runState: 'idle', priority: 'none', updatedAt: 1 };
        one.cards[card.id] = Object.assign(fields, card) as KanbanCard;
        one.cardOrder[column]?.push(card.id);
      }
    }
  }, columns);
}

/** A change of the board is written a moment after it, and only then has an undo step of its own. */
export const boardWritten = (inside: Inside) =>
  expect.poll(() => inside.evaluate(({ board }) => board.session.state._kbWriteT === null)).toBe(true);

/** Call it once in a test file. It gives a way to open a board of these cards, each with its id as its title. */
export function cardEditors() {
  const openPage = chatPages();

  return async (cards: Record<string, Partial<KanbanCard>>, templates: Partial<CardTemplate>[] = []) => {
    const chats = [
      { id: 'a', title: 'Diseño' },
      { id: 'b', title: 'Textos' },
    ];
    const opened = await openPage({ panels: ['a'], chats });
    const { page, inside } = opened;
    await putCards(inside, { waiting: Object.entries(cards).map(([id, card]) => ({ id, ...card })) });
    await inside.evaluate(({ app, board, conversations }, templates) => {
      board.bootPorts.board().templates.push(...(templates as CardTemplate[]));
      app.neighbours.board.save();
      conversations.showView('kanban');
    }, templates);
    const content = page.locator('#kbEdContent');
    return {
      ...opened,
      content,
      edit: (id: string) => page.dblclick(`#kbBoard [data-id="${id}"] .kb-card-title`),
      /** The live card, wherever it is. */
      card: (id: string) =>
        inside.evaluate(
          ({ board }, id) => board.bootPorts.board().boards.find(({ cards }) => cards[id])?.cards[id],
          id,
        ),
      /** Changes a card as an agent or another device does. Null deletes it. */
      change: (id: string, fields: Partial<KanbanCard> | null) =>
        inside.evaluate(
          ({ board }, { id, fields }) => {
            const one = board.bootPorts.board().boards[0];
            const card = one?.cards[id];
            if (fields && card) Object.assign(card, fields);
            else if (one) {
              delete one.cards[id];
              for (const list of Object.values(one.cardOrder)) if (list.includes(id)) list.splice(list.indexOf(id), 1);
            }
          },
          { id, fields },
        ),
      paste: (flavours: Record<string, string>, files: string[] = []) =>
        page.evaluate(
          ({ flavours, files }) => {
            const clipboardData = new DataTransfer();
            for (const [type, text] of Object.entries(flavours)) clipboardData.setData(type, text);
            for (const name of files) clipboardData.items.add(new File(['x'], name, { type: 'image/png' }));
            const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
            document.activeElement?.dispatchEvent(event);
          },
          { flavours, files },
        ),
      /** What a copy or a cut puts on the clipboard. */
      copy: (type: 'copy' | 'cut' = 'copy') =>
        page.evaluate((type) => {
          const clipboardData = new DataTransfer();
          const event = new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true });
          document.activeElement?.dispatchEvent(event);
          return Object.fromEntries(clipboardData.types.map((type) => [type, clipboardData.getData(type)]));
        }, type),
    };
  };
}
