// What all cards ask of the things around them, found out once for one pass over them.
import { chatState } from '../../../conversations/page/index.ts';
import { kbDoneCol, kbRevisionCol } from '../../live/columns.ts';
import { kbEnRevision } from '../../live/parking.ts';
import type { Board, BoardColumn, KanbanCard } from '../../records.ts';
import { session } from '../outside.ts';
import { openPillStates } from './agent.ts';
import type { PillState } from './pill-state.ts';
import { type Homes, openHomes } from './real-workspace.ts';

/**
 * Answers shared by all cards of one repaint. Open a new pass after cards or chats have moved.
 */
export interface Pass {
  isDone(card: KanbanCard): boolean;
  isInReview(card: KanbanCard): boolean;
  workspaceOf: Homes;
  pillState(convId: string): PillState;
}

/**
 * Gathers the ids from one column of every board into a set, so that asking for a card needs no
 * search through the boards.
 */
function cardsIn(columnOf: (board: Board) => BoardColumn | undefined): Set<string> {
  const cards = new Set<string>();
  for (const board of session.live.KB.boards) {
    for (const cardId of board.cardOrder[columnOf(board)?.id ?? ''] ?? []) cards.add(cardId);
  }
  return cards;
}

/** Looks around once. The answer holds for as long as nothing moves. */
export function openPass(): Pass {
  const done = cardsIn(kbDoneCol);
  const review = cardsIn(kbRevisionCol);
  const chats = new Map(chatState.conversations.map((chat) => [chat.id, chat]));
  const stateOf = openPillStates();
  const states = new Map<string, PillState>();
  return {
    isDone: ({ id }) => done.has(id),
    // The column was read when the pass opened, but a flagged card outside it is looked up in the
    // live boards at each call.
    isInReview: (card) => review.has(card.id) || Boolean(card.paraRevisarAqui && kbEnRevision(session.live.KB, card)),
    workspaceOf: openHomes((convId) => chats.get(convId)),
    pillState(convId) {
      // Several cards may share an agent, so its state is worked out once per pass. A chat that is
      // not in the list reaches `stateOf` as undefined.
      const state = states.get(convId) ?? stateOf(chats.get(convId));
      states.set(convId, state);
      return state;
    },
  };
}
