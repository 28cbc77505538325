// Tab stops once on the board: at the card that last had the focus, with its own controls after it. On a board without
// cards it stops at the columns.

const CONTROLS = '.kb-agent-pill, .kb-card-play, .kb-resp-toggle, .kb-resp-check, .kb-resp-body';

let stop: HTMLElement | undefined;

function setReachable(card: HTMLElement, reachable: boolean): void {
  card.tabIndex = reachable ? 0 : -1;
  for (const control of card.querySelectorAll<HTMLElement>(CONTROLS)) control.tabIndex = card.tabIndex;
}

export function moveTabStop(card: HTMLElement): void {
  if (card === stop) return;
  if (stop) setReachable(stop, false);
  stop = card;
  setReachable(card, true);
}

/**
 * Finds the tab stop again after a repaint, which may have taken that card away or given it other controls, and when a
 * filter may hide it.
 */
export function keepTabStop(board: HTMLElement): void {
  const isOffered = stop && board.contains(stop) && stop.style.display !== 'none';
  const card = isOffered ? stop : board.querySelector<HTMLElement>('.kb-card:not([style*="display: none"])');
  if (card !== stop && stop) setReachable(stop, false);
  stop = card ?? undefined;
  if (stop) setReachable(stop, true);
  for (const { firstElementChild: head } of board.children) {
    if (head instanceof HTMLElement) head.tabIndex = stop ? -1 : 0;
  }
}
