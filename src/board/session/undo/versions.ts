// An undo step holds the whole board, also what another writer has changed since. Undoing one's own change must not take
// back the other's.
import type { Board, BoardDocument, KanbanCard } from '../../records.ts';
import { type CardPart, changedParts, joinParts, type PlacedCard, sameCard } from '../adoption/card.ts';
import { sameJson } from '../adoption/judge.ts';
import { boardFields, placedCards } from '../adoption/merge.ts';
import { idsIn } from './made.ts';

export const keyOf = {
  card: (id: string) => `tarjeta:${id}`,
  board: (id: string) => `tablero:${id}`,
  template: (id: string) => `plantilla:${id}`,
};

const partKey = (id: string, part: CardPart) => `${part}:${id}`;

const columnKey = (boardId: string, id: string) => `columna:${boardId}/${id}`;

/** The keys of what both documents hold, in two versions. */
export function changedKeys(was: BoardDocument, now: BoardDocument): string[] {
  const cards = placedCards(now);
  const changedIn = <E extends { id: string }>(before: E[], after: E[], version: (entry: E) => unknown) =>
    before.filter((entry) => {
      const current = after.find(({ id }) => id === entry.id);
      return current && !sameJson(version(entry), version(current));
    });
  return [
    ...[...placedCards(was)].flatMap(([id, placed]) => {
      const current = cards.get(id);
      const parts = current ? changedParts(placed, current) : [];
      return parts.length > 0 ? [keyOf.card(id), ...parts.map((part) => partKey(id, part))] : [];
    }),
    ...changedIn(was.boards, now.boards, boardFields).map(({ id }) => keyOf.board(id)),
    ...was.boards.flatMap(({ id, cols }) => {
      const current = now.boards.find((board) => board.id === id)?.cols ?? [];
      return changedIn(cols, current, (column) => column).map((column) => columnKey(id, column.id));
    }),
    ...changedIn(was.templates, now.templates, (template) => template).map(({ id }) => keyOf.template(id)),
  ];
}

/** It was played since, an agent works on it, or one has ended or delivered something. */
function hasBeenWorkedOn(then: KanbanCard, now: KanbanCard): boolean {
  const hasEnded = then.runState === 'running' && !now.paradaPorTi;
  const runOf = ({ executionId, doneAnswer }: KanbanCard) => [executionId, doneAnswer];
  return now.runState === 'running' || hasEnded || !sameJson(runOf(then), runOf(now));
}

/** The keys of what agents do: no undo takes that back, or a card would be worked on twice, or by nobody. */
export function workedOnSince(photo: BoardDocument, live: BoardDocument): string[] {
  const cards = placedCards(live);
  return [...placedCards(photo)].flatMap(([id, { card }]) => {
    const now = cards.get(id)?.card;
    return now && hasBeenWorkedOn(card, now) ? [keyOf.card(id), partKey(id, 'work'), partKey(id, 'place')] : [];
  });
}

export function holdsAll(board: BoardDocument, part: BoardDocument): boolean {
  const ids = new Set(idsIn(board));
  return idsIn(part).every((id) => ids.has(id)) && changedKeys(part, board).length === 0;
}

const frameOf = ({ activeId, boards, templates }: BoardDocument) => ({
  activeId,
  templates,
  boards: boards.map(({ cards: _cards, ...board }) => board),
});

/** Undoing from one to the other would change nothing. */
export function isSameBoard(one: BoardDocument, other: BoardDocument): boolean {
  const [cards, others] = [placedCards(one), placedCards(other)];
  const stays = ([id, card]: [string, PlacedCard]) => {
    const current = others.get(id);
    return current !== undefined && sameCard(card, current);
  };
  return cards.size === others.size && sameJson(frameOf(one), frameOf(other)) && [...cards].every(stays);
}

/** The photo's board with the live version of whatever is among `changed`. A card that was moved stays as it is now. */
export function withCurrent(photo: BoardDocument, live: BoardDocument, changed: ReadonlySet<string>): BoardDocument {
  if (changed.size === 0) return photo;
  const [placed, livePlaced] = [placedCards(photo), placedCards(live)];

  function current(board: Board): Board {
    const home = live.boards.find(({ id }) => id === board.id);
    const moved = new Set<string>();
    const cards = Object.entries(board.cards).flatMap(([id, card]) => {
      const [then, now] = [placed.get(id), changed.has(keyOf.card(id)) ? livePlaced.get(id) : undefined];
      if (!then || !now) return [[id, card] as const];
      const isNew = (part: CardPart) => changed.has(partKey(id, part));
      const stays = (now.board === board.id && now.col === then.col) || !(isNew('place') || isNew('work'));
      if (!stays) moved.add(id);
      return stays ? [[id, joinParts((part) => (isNew(part) ? now : then)).card] as const] : [];
    });
    const fields = home && changed.has(keyOf.board(board.id)) ? boardFields(home) : {};
    const cols = board.cols.map((column) => {
      const now = changed.has(columnKey(board.id, column.id)) && home?.cols.find(({ id }) => id === column.id);
      return now || column;
    });
    const order = Object.entries(board.cardOrder).map(([col, list]) => [col, list.filter((id) => !moved.has(id))]);
    return { ...board, ...fields, cols, cards: Object.fromEntries(cards), cardOrder: Object.fromEntries(order) };
  }

  return {
    ...photo,
    boards: photo.boards.map(current),
    templates: photo.templates.filter(({ id }) => !changed.has(keyOf.template(id))),
  };
}
