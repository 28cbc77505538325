/** What the user has chosen on the board. Also kept from one repaint to the next. */
export const selection = {
  /** In the order in which they were added. */
  kbSelCards: new Set<string>(),
  kbSelectedCol: null as string | null,
};

/** Ends the title that is being typed on the board, and keeps it. Comes before every repaint. */
export function commitInlineEdits(): void {}

export function paintKbSelection(): void {}

export function clearKbSel(): void {
  selection.kbSelCards.clear();
  selection.kbSelectedCol = null;
  paintKbSelection();
}

export function selectKbCol(colId: string | null): void {
  if (colId) selection.kbSelCards.clear();
  selection.kbSelectedCol = colId;
  paintKbSelection();
}

export function kbCardClick(_event: MouseEvent, _cardId: string): void {}

export function kbDragStart(_event: PointerEvent, _element: HTMLElement, _cardId: string): void {}

export function kbColDragStart(_event: PointerEvent, _element: HTMLElement, _colId: string): void {}

export function openKbCardMenu(_event: MouseEvent, _cardId: string): void {}

export function openKbColMenu(_event: MouseEvent, _colId: string): void {}

export function openKbBoardMenu(_event: MouseEvent): void {}

/** Listens to what the user does on the board. */
export function startHand(): void {}
