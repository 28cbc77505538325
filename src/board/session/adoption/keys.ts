// What a board consists of, by the names under which two versions of it are compared.
import type { CardPart } from './card.ts';

export const keyOf = {
  card: (id: string) => `tarjeta:${id}`,
  part: (id: string, part: CardPart) => `${part}:${id}`,
  board: (id: string) => `tablero:${id}`,
  column: (boardId: string, id: string) => `columna:${boardId}/${id}`,
  template: (id: string) => `plantilla:${id}`,
  /**
   * The order of the boards, of the templates, of a board's columns or of the cards in a column, which go by their own
   * key.
   */
  order: (list = '') => `orden:${list}`,
};

export const TEMPLATES = 'plantillas';
