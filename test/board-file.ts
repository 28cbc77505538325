// The board as the application finds it on disk.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { sealEnvelope } from '../src/base/main/two-copy-envelope.ts';
import { kbDefaultCols } from '../src/board/live/columns.ts';
import type { BoardDocument, KanbanCard } from '../src/board/records.ts';
import { zuvPaths } from '../src/workspaces/main/index.ts';
import type { World } from './world.ts';

/**
 * Reads and writes the board's file directly, builds small board documents for it, and reads back
 * from the page what is on show. `cardOf` makes cards, `boardOf` arranges them in a document,
 * `putBoard` puts that on disk, and `places` tells the result as one line of text.
 */
export const boardFile = ({ root }: World) => join(zuvPaths(root).data, 'kanban.json');

/**
 * Reads the main copy and not the `.bak`, and throws when there is none.
 */
export const storedBoard = (world: World): { _zuvTgGen: number; value: BoardDocument } =>
  JSON.parse(readFileSync(boardFile(world), 'utf8'));

/** Writes the board as another computer does, through a sync client. */
export function putBoard(world: World, value: object, gen = 1): void {
  // Both copies get the same generation, so neither counts as the newer one. It is written as
  // given, not counted on from the file.
  for (const ending of ['', '.bak']) writeFileSync(boardFile(world) + ending, sealEnvelope(gen, value));
}

/**
 * `fields` come last and win over the defaults. The title is the id unless given, so `places`
 * shows ids.
 */
export const cardOf = (id: string, fields: Partial<KanbanCard> = {}) => ({
  id,
  title: id,
  content: '',
  priority: 'none',
  runState: 'idle',
  updatedAt: 1,
  ...fields,
});

/**
 * The keys are column ids: `{ waiting: [a, b] }` becomes the order `waiting: ['a', 'b']` and one
 * record for each card. A card listed in two columns stands in both orders but has a single
 * record, the later one.
 */
export const boardOf = (columns: Record<string, { id: string }[]>, docId = 'ours') => ({
  version: 3,
  docId,
  activeId: 'b1',
  templates: [],
  boards: [
    {
      id: 'b1',
      name: 'Casa',
      cols: kbDefaultCols(),
      cardOrder: Object.fromEntries(Object.entries(columns).map(([id, cards]) => [id, cards.map((card) => card.id)])),
      cards: Object.fromEntries(Object.values(columns).flatMap((cards) => cards.map((card) => [card.id, card]))),
    },
  ],
});

/** Columns as "title: card card | …". */
export const places = (page: Page) =>
  page.$$eval('#kbBoard > *', (columns) =>
    columns
      .map((column) => {
        const titles = [...column.querySelectorAll('.kb-col-body > *')].map(
          (card) => card.querySelector('.kb-card-title')?.textContent,
        );
        // Trimming takes the space from an empty column: "A: x y | B:".
        return `${column.querySelector('.kb-col-title')?.textContent}: ${titles.join(' ')}`.trim();
      })
      .join(' | '),
  );
