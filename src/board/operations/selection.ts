/** What the user has chosen on the board: some cards or one column. Never stored. */
export interface Selection {
  /** The chosen cards, in the order in which they were added. */
  kbSelCards: Set<string>;
  kbSelectedCol: string | null;
  /** Where a range begins. */
  _kbLastClicked: string | null;
}

export interface Choice {
  /** Chooses all cards from the last chosen one to this. */
  range: boolean;
  /** Adds this card, or takes it away. */
  toggle: boolean;
}

/** Chooses a card. `shown`: the cards that a range may take, in board order. It is asked for a range only. */
export function chooseCard(
  selection: Selection,
  cardId: string,
  { range, toggle }: Choice,
  shown: () => readonly string[],
): void {
  const { kbSelCards, _kbLastClicked } = selection;
  selection.kbSelectedCol = null;
  if (range && _kbLastClicked !== null) {
    const cards = shown();
    const ends = [cards.indexOf(_kbLastClicked), cards.indexOf(cardId)].sort((one, other) => one - other);
    const [first = -1, last = -1] = ends;
    if (first >= 0) {
      for (const id of cards.slice(first, last + 1)) kbSelCards.add(id);
      return;
    }
  }
  if (!toggle) kbSelCards.clear();
  if (!(toggle && kbSelCards.delete(cardId))) kbSelCards.add(cardId);
  selection._kbLastClicked = cardId;
}
