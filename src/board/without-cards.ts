// Taking cards out of a board document. No argument is changed; what a result does not edit, it shares with them.
import { type Fields, isRecord, recordOf } from '../base/json.ts';

type CardTest = (id: string, card: unknown) => boolean;

/** Tests for cards with these ids. A card answers to its key and to its own `id` field. */
export function isAmong(ids: { has(id: string): boolean }): CardTest {
  return (id, card) => {
    const own = recordOf(card).id;
    return ids.has(id) || (own !== undefined && own !== null && typeof own !== 'object' && ids.has(String(own)));
  };
}

function boardWithout(board: Fields, fuera: CardTest): Fields {
  const cards = Object.entries(recordOf(board.cards));
  const gone = new Set(cards.filter(([id, card]) => fuera(id, card)).map(([id]) => id));
  if (gone.size === 0) return board;
  const rest: Fields = { ...board, cards: Object.fromEntries(cards.filter(([id]) => !gone.has(id))) };
  if (isRecord(board.cardOrder)) {
    const remaining = (list: unknown) => (Array.isArray(list) ? list.filter((id) => !gone.has(id)) : []);
    rest.cardOrder = Object.fromEntries(Object.entries(board.cardOrder).map(([col, list]) => [col, remaining(list)]));
  }
  return rest;
}

/** The document without those cards, in `cards` and in every column. Itself when it holds none of them. */
export function sinTarjetas<Document>(document: Document, fuera: CardTest): Document {
  const before = recordOf(document).boards;
  if (!Array.isArray(before)) return document;
  const boards = before.map((board) => (isRecord(board) ? boardWithout(board, fuera) : board));
  return boards.every((board, index) => board === before[index]) ? document : { ...document, boards };
}

/**
 * The document without broken cards. A broken card holds nothing, so it is dropped instead of refusing the whole board.
 */
export function sinTarjetasRotas(value: unknown): unknown {
  return sinTarjetas(value, (_id, card) => !isRecord(card));
}
