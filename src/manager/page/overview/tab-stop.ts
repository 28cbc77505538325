// Tab stops once in the overview: at the line that last had the focus, a workspace's or an agent's. Arrows go on.
import { walkWithArrows } from '../../../ui/page/index.ts';

const LINES = '.zuv-card-head, .zuv-agent';

let stop: HTMLElement | undefined;

function setReachable(line: HTMLElement, reachable: boolean): void {
  for (const control of line.querySelectorAll<HTMLElement>('button, .app-action'))
    control.tabIndex = reachable ? 0 : -1;
}

export function moveTabStop(target: EventTarget | null): void {
  const line = target instanceof Element && target.closest<HTMLElement>(LINES);
  if (!line || line === stop) return;
  if (stop) setReachable(stop, false);
  stop = line;
  setReachable(line, true);
}

/** Finds the tab stop again after a repaint, which may have taken that line away. */
export function keepTabStop(board: HTMLElement): void {
  if (!stop || !board.contains(stop)) moveTabStop(board.querySelector(LINES));
}

export const walkLines = (event: KeyboardEvent, board: HTMLElement) =>
  walkWithArrows(event, board.querySelectorAll<HTMLElement>('.zuv-space, .zuv-open'));
