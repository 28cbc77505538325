// What pointer and keys do in the overview. The board of cards listens for all of them.
import { isAgentWorking } from '../../../board/page/index.ts';
import { cambiaLineaHecha, openLocalLink } from '../../../chat/page/index.ts';
import { chatState, convOf, focusPanel, openConvFromSearch } from '../../../conversations/page/index.ts';
import { muestraEnPanel, openDashWsCtx, openWorkspace, workspaceState } from '../../../workspaces/page/index.ts';
import { LOOP_AGENT } from '../../overview/loop-agent.ts';
import { outside } from '../outside.ts';
import { moveTabStop, walkLines } from './tab-stop.ts';

/** How long after its last move the pointer may be about to press, and after a press about to let go. */
const AIM = 1200;

let aimsUntil = 0;

/** How long no card may move away from under the pointer. */
export const msOfAim = () => aimsUntil - outside.clock.monotonic();

const around = ({ target }: Event, selector: string) =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null;

function openPlace(wsId: string, place: number): void {
  openWorkspace(wsId);
  focusPanel(chatState.panels[place] ?? null);
}

function openWorkspaceAgent(wsId: string, row: HTMLElement): void {
  const chat = convOf(row.dataset.conv);
  if (chat) void openConvFromSearch({ id: chat.id, wsId });
  else openPlace(wsId, [...(row.parentElement?.children ?? [])].indexOf(row));
}

function onClick(event: MouseEvent): void {
  const id = around(event, '.zuv-card')?.dataset.id;
  if (!id) return;
  const line = around(event, '.app-action');
  if (line?.dataset.rk) {
    // The page's own listener takes a line without a recorded key for an older one.
    event.stopPropagation();
    cambiaLineaHecha(line.dataset.rk, !line.classList.contains('reviewed'), true);
    if (id === LOOP_AGENT) outside.managerView.scheduleRenderZuvBoard();
    return;
  }
  if (id === LOOP_AGENT) {
    outside.managerView.showList('loops');
    return;
  }
  if (around(event, '.zuv-folder')) {
    const folder = workspaceState.WORKSPACES.find((workspace) => workspace.id === id)?.folder;
    if (folder) void openLocalLink(event.target as Element, folder);
    return;
  }
  muestraEnPanel(id);
  const row = around(event, '.zuv-agent');
  if (row) openWorkspaceAgent(id, row);
  else openWorkspace(id);
}

/** Whether one has a turn, also one that waits for its slot. */
const hasAgentAtWork = (card: HTMLElement) =>
  [...card.querySelectorAll<HTMLElement>('.zuv-agent')].some(({ dataset }) => isAgentWorking(dataset.conv));

/** Opens the menu of a workspace. One whose agents work can be neither hidden nor deleted here. */
function offerMenu(event: Event, { x, y }: { x: number; y: number }): void {
  const card = around(event, '.zuv-card');
  if (!card?.dataset.id) return;
  event.preventDefault();
  if (card.dataset.id !== LOOP_AGENT && !hasAgentAtWork(card)) openDashWsCtx(x, y, card.dataset.id);
}

export function followHand(board: HTMLElement): void {
  board.addEventListener('click', onClick);
  board.addEventListener('contextmenu', (event) => offerMenu(event, event));
  board.addEventListener('focusin', ({ target }) => moveTabStop(target));
  board.addEventListener('keydown', (event) => {
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
      const { left, bottom } = (event.target as Element).getBoundingClientRect();
      offerMenu(event, { x: left, y: bottom });
    } else walkLines(event, board);
  });
  for (const sign of ['pointermove', 'pointerdown']) {
    board.addEventListener(sign, () => {
      aimsUntil = outside.clock.monotonic() + AIM;
    });
  }
  board.addEventListener('pointerleave', () => {
    aimsUntil = 0;
  });
}
