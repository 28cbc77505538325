/**
 * What a press on the board has come to. It stands outside the cards, because the board may be painted anew at any moment
 * of it.
 */
export const press = {
  /** The card on which it began, and not in its answer. Its drag sets and ends it. */
  _pulsadaAqui: null as string | null,
  /** It has become a drag, so the click that ends it means nothing. */
  _dragged: false,
};

/** Whether the press that ends with this card's click began on the card itself. It answers once. */
export function kbEmpezoAqui(cardId: string): boolean {
  const here = press._pulsadaAqui === cardId;
  press._pulsadaAqui = null;
  return here;
}
