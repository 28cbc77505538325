// What a set-aside copy of the board holds and the live board lacks, and how it is put back. No argument is changed.
import { type Fields, recordOf, recordsOf } from '../base/json.ts';
import { cardIds, isPurged, isTombstoned, tarjetasVivas, textIds } from './document.ts';
import type { StoredBoardDocument } from './records.ts';
import { sinTarjetas } from './without-cards.ts';

type Document = StoredBoardDocument;
type Board = Document['boards'][number];

/** What a board held when one of its copies was set aside. Whatever of it is missing now was removed on purpose. */
export type BaseIds = readonly string[] | undefined;

export interface UniqueCard {
  id: string;
  card: Fields;
  /** Its board and its column in the copy. */
  board: Board;
  col?: string;
}

/** Deletion records by card id. */
interface Register {
  tombstones: Map<string, unknown>;
  purgadas: Map<string, unknown>;
}

const boardKey = (id: string) => `tablero:${id}`;
export const cardKey = (id: string) => `tarjeta:${id}`;

export function idsBase(document: Document | null): string[] {
  if (!document) return [];
  return [...textIds(document.templates), ...textIds(document.boards).map(boardKey), ...cardIds(document).map(cardKey)];
}

/** Whether the document holds a card or a record of its deletion. */
function knows(document: Document): (id: string) => boolean {
  const alive = tarjetasVivas(document);
  return (id) => alive?.has(id) || isTombstoned(document, id) || isPurged(document, id);
}

function columnsByCard(board: Board): Map<unknown, string> {
  const columns = new Map<unknown, string>();
  for (const [col, list] of Object.entries(recordOf(board.cardOrder))) {
    for (const id of Array.isArray(list) ? list : []) if (!columns.has(id)) columns.set(id, col);
  }
  return columns;
}

/** The cards that only the copy knows. One that stands in two of its boards is listed twice. */
export function tarjetasUnicas(apartado: Document, vivo: Document): UniqueCard[] {
  const isKnown = knows(vivo);
  return apartado.boards.flatMap((board) => {
    const columns = columnsByCard(board);
    return Object.entries(board.cards ?? {})
      .filter(([id]) => !isKnown(id))
      .map(([id, card]) => ({ id, card, board, col: columns.get(id) }));
  });
}

function emptied(board: Board): Board {
  return { ...board, cards: {}, cardOrder: Object.fromEntries(textIds(board.cols).map((col) => [col, []])) };
}

function withCards(board: Board, arrivals: UniqueCard[]): Board {
  if (arrivals.length === 0) return board;
  const cards = new Map(Object.entries(board.cards ?? {}));
  const order = new Map(
    Object.entries(recordOf(board.cardOrder)).map(([col, list]) => [col, Array.isArray(list) ? [...list] : []]),
  );
  const columns = textIds(board.cols);
  for (const { id, card, col } of arrivals) {
    if (cards.has(id)) continue;
    cards.set(id, card);
    const column = columns.find((known) => known === col) ?? columns[0] ?? col ?? 'waiting';
    const list = order.get(column) ?? [];
    if (!list.includes(id)) list.push(id);
    order.set(column, list);
  }
  return { ...board, cards: Object.fromEntries(cards), cardOrder: Object.fromEntries(order) };
}

/**
 * Puts cards back into the live board. A board that only the copy holds comes back with its cards. A document without
 * boards takes none.
 */
export function fusionaTarjetas(vivo: Document, unicas: UniqueCard[]): Document {
  if (vivo.boards.length === 0) return vivo;
  const homes = vivo.boards.map((board) => ({ board, arrivals: [] as UniqueCard[] }));
  for (const unique of unicas) {
    const home = homes.find(({ board }) => board.id === unique.board.id);
    if (home) home.arrivals.push(unique);
    else homes.push({ board: emptied(unique.board), arrivals: [unique] });
  }
  return { ...vivo, boards: homes.map(({ board, arrivals }) => withCards(board, arrivals)) };
}

/** The first entry of each text id that is not among `known`. */
export function firstOfEachId<Entry extends { id?: unknown }>(entries: Entry[], known: Iterable<string> = []): Entry[] {
  const seen = new Set(known);
  return entries.filter(({ id }) => typeof id === 'string' && !seen.has(id) && seen.add(id));
}

/** The boards that only the copies hold, empty: their cards come through `tarjetasUnicas`. */
export function tablerosNuevos(vivo: Document, copies: Document[], base: BaseIds): Board[] {
  const boards = firstOfEachId(
    copies.flatMap((copy) => copy.boards),
    textIds(vivo.boards),
  );
  return boards.filter(({ id }) => !base?.includes(boardKey(id))).map(emptied);
}

export function plantillasNuevas(vivo: Document, copies: Document[], base?: BaseIds): Fields[] {
  return firstOfEachId(
    copies.flatMap((copy) => recordsOf(copy.templates)),
    [...textIds(vivo.templates), ...(base ?? [])],
  );
}

export function withBoards(document: Document, boards: Board[]): Document {
  return boards.length === 0 ? document : { ...document, boards: [...document.boards, ...boards] };
}

export function withTemplates(document: Document, templates: Fields[]): Document {
  if (templates.length === 0) return document;
  return { ...document, templates: [...(Array.isArray(document.templates) ? document.templates : []), ...templates] };
}

/** The deletion records that only the copies hold: the only trace of a deletion must not go with its copy. */
export function registrosNuevos(vivo: Document, copies: Document[]): Register {
  const isKnown = knows(vivo);
  function gather(field: keyof Register): Map<string, unknown> {
    const records = new Map<string, unknown>();
    for (const [id, time] of copies.flatMap((copy) => Object.entries(recordOf(copy[field])))) {
      if (!isKnown(id) && !records.has(id)) records.set(id, time);
    }
    return records;
  }
  return { tombstones: gather('tombstones'), purgadas: gather('purgadas') };
}

/** The document with these deletion records; itself when the register is empty. */
export function conRegistros(document: Document, { tombstones, purgadas }: Register): Document {
  if (tombstones.size + purgadas.size === 0) return document;
  return {
    ...document,
    tombstones: { ...document.tombstones, ...Object.fromEntries(tombstones) },
    purgadas: { ...recordOf(document.purgadas), ...Object.fromEntries(purgadas) },
  };
}

/**
 * The copy as the newer state of the live document. With `unirVivo` that descent is only assumed, so what the copy
 * lacks is kept; without it, what the copy lacks was removed there.
 */
export function conRegistrosDescendiente(vivo: Document, copia: Document, unirVivo: boolean): Document {
  const adopted = { ...sinTarjetas(copia, (id) => isPurged(vivo, id)) };
  const restored = tarjetasVivas(adopted);
  const inherited = Object.entries(vivo.tombstones ?? {}).filter(
    ([id]) => !restored?.has(id) && !isTombstoned(copia, id),
  );
  if (inherited.length > 0) adopted.tombstones = { ...copia.tombstones, ...Object.fromEntries(inherited) };
  const purgadas = { ...recordOf(vivo.purgadas), ...recordOf(copia.purgadas) };
  if (Object.keys(purgadas).length > 0) adopted.purgadas = purgadas;
  if (!unirVivo) return adopted;
  return fusionaTarjetas(withTemplates(adopted, plantillasNuevas(adopted, [vivo])), tarjetasUnicas(vivo, adopted));
}

/** Fills a live document without boards from a copy. The live one rules over which cards are deleted. */
export function conRegistrosVivos(vivo: Document, copia: Document, base: BaseIds): Document {
  const { boards } = sinTarjetas(copia, (id) => isTombstoned(vivo, id) || isPurged(vivo, id));
  const filled = withTemplates({ ...vivo, boards }, plantillasNuevas(vivo, [copia], base));
  return conRegistros(filled, registrosNuevos(filled, [copia]));
}

function versionsOf({ boards, templates }: Document): [string, unknown][] {
  return [
    ...boards.flatMap(({ cards }) =>
      Object.entries(cards ?? {}).map(([id, card]): [string, unknown] => [cardKey(id), card]),
    ),
    ...boards.map(({ cards: _, ...board }): [string, unknown] => [boardKey(board.id), board]),
    ...recordsOf(templates).flatMap((template): [string, unknown][] =>
      typeof template.id === 'string' ? [[`template:${template.id}`, template]] : [],
    ),
  ];
}

/** Whether the copy holds another version of a card, a board or a template that the live document still has. */
export function difiere(copia: Document, vivo: Document): boolean {
  const live = new Map(versionsOf(vivo));
  return versionsOf(copia).some(([key, own]) => live.has(key) && JSON.stringify(own) !== JSON.stringify(live.get(key)));
}
