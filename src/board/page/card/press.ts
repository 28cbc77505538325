/**
 * The card on which the press began, and not in its answer. It stands outside the cards, because the board may be painted
 * anew at any moment of a press.
 */
export const press = { _pulsadaAqui: null as string | null };

/** Whether the press that ends with this card's click began on the card itself. It answers once. */
export function kbEmpezoAqui(cardId: string): boolean {
  const here = press._pulsadaAqui === cardId;
  press._pulsadaAqui = null;
  return here;
}
