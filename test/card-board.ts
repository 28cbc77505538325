/*
 * Runs the board's real lifecycle code over a document in memory, with small text replacements for
 * what would need a page. The caller's card array is the source: the document's card map is
 * rebuilt from it at each read through the ports. A save counts itself, normalizes that document
 * and hands its board to `stored`. The ports and the board refer to each other, so the port
 * functions that use `board` work only once it has been assigned.
 */
import { type Clock, systemClock } from '../src/base/clock.ts';
import type { CardBoard } from '../src/board/card-board.ts';
import { createCardBoard } from '../src/board/lifecycle/card-board.ts';
import type { LifecyclePorts } from '../src/board/lifecycle/ports.ts';
import { kbCardAnywhere } from '../src/board/live/general.ts';
import { kbNormalize } from '../src/board/live/normalize.ts';
import { listOf } from '../src/board/live/order.ts';
import type { Board, KanbanCard } from '../src/board/records.ts';
import { claimsOf } from '../src/outcome/counting/claims.ts';
import { createTaskCards } from '../src/outcome/tasks/cards.ts';
import { dropWaits, isOfAnotherRun } from '../src/outcome/tasks/holds.ts';
import { esSoloSigue } from '../src/outcome/tasks/kinds.ts';
import { createSelection } from '../src/outcome/tasks/selection.ts';

/** What needs a window, without one. */
const inWindow = (document: LifecyclePorts['live']) => ({
  kbLines: (html: string) =>
    html
      .replace(/<br>/g, '\n')
      .replace(/<[^>]*>/g, '')
      .trim(),
  // Tags become spaces here, so neighbouring blocks stay apart: `<p>a</p><p>b</p>` gives "a b",
  // where `kbLines` gives "ab".
  kbText: (html: string) =>
    html
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
  kbSnapOf(id: string) {
    const { title, content, executionId } = kbCardAnywhere(document.KB, id) ?? {};
    return title === undefined ? null : { title, content: content ?? '', executionId };
  },
  parseKbTaskText: () => null,
  refreshKbAgentPills() {},
});

/** The live board over a document that only `stored` hears of. Each card begins in the column that it names. */
export function openCardBoard(cards: KanbanCard[] = [], clock: Clock = systemClock, stored = (_board: Board) => {}) {
  const document = Object.assign(kbNormalize(null, clock), { docId: 'd1' });
  const [shown] = document.boards as [Board];
  // Only the cards present at opening are placed here; one added to the array later reaches the
  // card map but gets no place from this loop.
  for (const card of cards) listOf(shown, card.column).push(card.id);
  const ports: LifecyclePorts = {
    live: {
      /** The list that was given tells at any time which cards there are. */
      get KB() {
        // A card written straight into `shown.cards` is lost at the next read, and of two cards
        // with one id the later wins.
        shown.cards = Object.fromEntries(cards.map((card) => [card.id, card]));
        return document;
      },
    },
    clock,
    tasks: {
      taskCardIds: (...asked) => createTaskCards(board).taskCardIds(...asked),
      taskUsersForTurn: (history) => createSelection(board, createTaskCards(board)).taskUsersForTurn(history),
      esSoloSigue,
      isOfAnotherRun,
      endWait: (task, cardId) => dropWaits(task, [cardId]),
      doneIds: (reply) => claimsOf(reply).doneIds,
    },
    save() {
      board.saves++;
      // Reading `KB` refreshes the card map first, so `stored` sees the array as it is now.
      kbNormalize(ports.live.KB, clock);
      stored(shown);
    },
    repaint() {},
  };
  const board: CardBoard & { saves: number } = Object.assign(createCardBoard(ports, inWindow(ports.live)), {
    saves: 0,
  });
  return { board, ports, order: shown.cardOrder };
}

export const memoryBoard = (cards?: KanbanCard[]) => openCardBoard(cards).board;
