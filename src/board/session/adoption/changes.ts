// How two versions of a board differ, as keys.
import type { BoardDocument } from '../../records.ts';
import { changedParts } from './card.ts';
import { sameJson } from './judge.ts';
import { keyOf, TEMPLATES } from './keys.ts';
import { boardFields, placedCards } from './merge.ts';
import { sameOrder } from './order.ts';

type Entry = { id: string };

/** Whatever leaves no record when it is deleted: boards, columns and templates, each with what is to be compared. */
function entriesOf({ boards, templates }: BoardDocument): Map<string, unknown> {
  return new Map<string, unknown>([
    ...boards.map((board) => [keyOf.board(board.id), boardFields(board)] as const),
    ...boards.flatMap(({ id, cols }) => cols.map((column) => [keyOf.column(id, column.id), column] as const)),
    ...templates.map((template) => [keyOf.template(template.id), template] as const),
  ]);
}

function listsOf({ boards, templates }: BoardDocument): Map<string, string[]> {
  const idsOf = (entries: readonly Entry[]) => entries.map(({ id }) => id);
  return new Map([
    [keyOf.order(), idsOf(boards)],
    [keyOf.order(TEMPLATES), idsOf(templates)],
    ...boards.map(({ id, cols }) => [keyOf.order(id), idsOf(cols)] as const),
    ...boards.flatMap(({ id, cardOrder }) =>
      Object.entries(cardOrder).map(([col, list]) => [keyOf.order(keyOf.column(id, col)), list] as const),
    ),
  ]);
}

/** A document as it is compared, so that none is taken apart twice. */
export interface Comparable {
  cards: ReturnType<typeof placedCards>;
  entries: Map<string, unknown>;
  lists: Map<string, string[]>;
}

export const comparable = (document: BoardDocument): Comparable => ({
  cards: placedCards(document),
  entries: entriesOf(document),
  lists: listsOf(document),
});

/** The keys of what both hold, in two versions. */
export function changedIn(was: Comparable, now: Comparable): string[] {
  const keys: string[] = [];
  for (const [id, placed] of was.cards) {
    const current = now.cards.get(id);
    const parts = current ? changedParts(placed, current) : [];
    if (parts.length > 0) keys.push(keyOf.card(id), ...parts.map((part) => keyOf.part(id, part)));
  }
  for (const [key, entry] of was.entries) {
    if (now.entries.has(key) && !sameJson(entry, now.entries.get(key))) keys.push(key);
  }
  return keys;
}

/** The keys of what `now` has and `was` lacks. */
export function addedIn(was: Comparable, now: Comparable): string[] {
  return [
    ...[...now.cards.keys()].filter((id) => !was.cards.has(id)).map(keyOf.card),
    ...[...now.entries.keys()].filter((key) => !was.entries.has(key)),
  ];
}

type SameList = (one: readonly string[], other: readonly string[]) => boolean;

/**
 * The keys of the lists that are not the same any more. By default, those are lists whose common members stand in
 * another order.
 */
export function reorderedIn(was: Comparable, now: Comparable, isSame: SameList = sameOrder): string[] {
  return [...was.lists].flatMap(([key, list]) => (isSame(list, now.lists.get(key) ?? list) ? [] : [key]));
}

export const changedKeys = (was: BoardDocument, now: BoardDocument): string[] =>
  changedIn(comparable(was), comparable(now));
