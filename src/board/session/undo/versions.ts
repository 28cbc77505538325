// An undo step holds the whole board, also what another writer has changed since. Undoing one's own change must not take
// back the other's.
import type { Board, BoardDocument, KanbanCard } from '../../records.ts';
import { type CardPart, joinParts, PARTS, type PlacedCard, sameCard } from '../adoption/card.ts';
import { sameJson } from '../adoption/judge.ts';
import { keyOf } from '../adoption/keys.ts';
import { boardFields, placedCards } from '../adoption/merge.ts';

/** What a run leaves on its card. A copy has it from its original. */
const runMarks = ({ executionId, doneAnswer, waitingForUser, completionReceipt }: KanbanCard) =>
  [executionId, doneAnswer, waitingForUser, completionReceipt].flatMap((mark) => (mark ? JSON.stringify(mark) : []));

/**
 * The keys of what agents do: no undo takes that back, or a card would be worked on twice, or by nobody. What a card said at
 * its ▶ is what the agent was asked for, so a step leaves that, too. Words that gave way are nowhere else, and come back.
 * Only a step of this page takes back the user's own stop.
 */
export function workedOnSince(photo: BoardDocument, live: BoardDocument, isStep: boolean): string[] {
  const before = placedCards(photo);
  const known = new Set([...before.values()].flatMap(({ card }) => runMarks(card)));
  return [...placedCards(live)].flatMap(([id, { card }]) => {
    const then = before.get(id)?.card;
    const isAnswered = then?.waitingForUser && !card.waitingForUser;
    const hasEnded = (then?.runState === 'running' || isAnswered) && !(isStep && card.paradaPorTi);
    const isWorkedOn = card.runState === 'running' || hasEnded || runMarks(card).some((mark) => !known.has(mark));
    if (!isWorkedOn) return [];
    const parts = isStep && then?.executionId !== card.executionId ? PARTS : (['agent', 'work', 'place'] as const);
    return [keyOf.card(id), ...parts.map((part) => keyOf.part(id, part))];
  });
}

const frameOf = ({ activeId, boards, templates }: BoardDocument) => ({
  activeId,
  templates,
  boards: boards.map(({ cards: _cards, ...board }) => board),
});

/** Whether undoing from one to the other would change nothing. */
export function isSameBoard(one: BoardDocument, other: BoardDocument): boolean {
  const [cards, others] = [placedCards(one), placedCards(other)];
  const stays = ([id, card]: [string, PlacedCard]) => {
    const current = others.get(id);
    return current !== undefined && sameCard(card, current);
  };
  return cards.size === others.size && sameJson(frameOf(one), frameOf(other)) && [...cards].every(stays);
}

/** The live board, where the cards among `changed` say what they said in the photo, but for what is new itself. */
export function withWriting(live: BoardDocument, photo: BoardDocument, changed: ReadonlySet<string>): BoardDocument {
  const placed = placedCards(photo);
  function writtenThen(id: string, card: KanbanCard): KanbanCard {
    const then = changed.has(keyOf.card(id)) && placed.get(id);
    if (!then) return card;
    const now = { ...then, card };
    return joinParts((part) => (part === 'work' || changed.has(keyOf.part(id, part)) ? now : then)).card;
  }
  const boards = live.boards.map((board) => {
    const cards = Object.entries(board.cards).map(([id, card]) => [id, writtenThen(id, card)]);
    return { ...board, cards: Object.fromEntries(cards) };
  });
  return { ...live, boards };
}

/**
 * The photo's board with the live version of whatever is among `changed`, and without the cards that were moved or played
 * since: they stay where they are now.
 */
export function withCurrent(photo: BoardDocument, live: BoardDocument, changed: ReadonlySet<string>): BoardDocument {
  if (changed.size === 0) return photo;
  const [placed, livePlaced] = [placedCards(photo), placedCards(live)];

  function current(board: Board): Board {
    const home = live.boards.find(({ id }) => id === board.id);
    const staying = new Set<string>();
    const cards = Object.entries(board.cards).flatMap(([id, card]) => {
      const [then, now] = [placed.get(id), changed.has(keyOf.card(id)) ? livePlaced.get(id) : undefined];
      if (!then || !now) return [[id, card] as const];
      const isNew = (part: CardPart) => changed.has(keyOf.part(id, part));
      const isMoved = (now.board !== board.id || now.col !== then.col) && (isNew('place') || isNew('work'));
      const isPlayed = now.card.executionId !== then.card.executionId && isNew('work');
      if (isMoved || isPlayed) staying.add(id);
      return staying.has(id) ? [] : [[id, joinParts((part) => (isNew(part) ? now : then)).card] as const];
    });
    const fields = home && changed.has(keyOf.board(board.id)) ? boardFields(home) : {};
    const cols = board.cols.map((column) => {
      const now = changed.has(keyOf.column(board.id, column.id)) && home?.cols.find(({ id }) => id === column.id);
      return now || column;
    });
    const order = Object.entries(board.cardOrder).map(([col, list]) => [col, list.filter((id) => !staying.has(id))]);
    return { ...board, ...fields, cols, cards: Object.fromEntries(cards), cardOrder: Object.fromEntries(order) };
  }

  return {
    ...photo,
    boards: photo.boards.map(current),
    templates: photo.templates.filter(({ id }) => !changed.has(keyOf.template(id))),
  };
}
