import { chatView, workspaceState } from '../../../conversations/page/index.ts';
import { $, isModalOpen, isShown } from '../../../ui/page/index.ts';
import { newWorkspace } from '../folder/choose.ts';
import { outside } from '../outside.ts';
import { chipAt, followReordering, idOf } from './chips.ts';
import { closeWsCtx, openWsCtx } from './context-menus.ts';
import { closeWsMenu, renameInMenu, startDropDown } from './drop-down.ts';
import { requestDeleteWs } from './question.ts';

/** Opens the menu of the workspace that was clicked. The button of the top bar stands for the one in view. */
function offerMenu(event: Event, placeOf: (chip: HTMLElement) => { x: number; y: number }): void {
  const chip = chipAt(event.target);
  const id = chip && (idOf(chip) || workspaceState.activeWsId);
  if (!id) return;
  event.preventDefault();
  event.stopPropagation();
  const { x, y } = placeOf(chip);
  openWsCtx(x, y, id);
}

function below(chip: HTMLElement) {
  const { left, bottom } = chip.getBoundingClientRect();
  return { x: left + 16, y: bottom };
}

function followMenuRequests(element: HTMLElement): void {
  element.addEventListener('contextmenu', (event) => offerMenu(event, () => event));
  element.addEventListener('keydown', (event) => {
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) offerMenu(event, below);
  });
}

function followApplicationMenu(): void {
  outside.api.onWsAction((action) => {
    const id = workspaceState.activeWsId;
    if (!id || !isShown(chatView()) || isModalOpen()) return;
    closeWsCtx();
    if (action === 'rename') return renameInMenu(id);
    closeWsMenu();
    if (action === 'new') void newWorkspace();
    else if (action === 'delete') void requestDeleteWs(id);
    else outside.managerView.showList(action, id);
  });
}

export function startWsMenu(): void {
  startDropDown();
  followReordering();
  followMenuRequests($('wsMenuBtn'));
  followMenuRequests($('wsList'));
  followApplicationMenu();
}
