// The right-click menus of a workspace.
import { workspaceState } from '../../../conversations/page/index.ts';
import { closeKbCtx, kbCtxMenu, type MenuItem, t } from '../../../ui/page/index.ts';
import { listed } from '../../list.ts';
import { newWorkspace } from '../folder/choose.ts';
import { ocultaDelPanel } from '../layout/dashboard.ts';
import { outside } from '../outside.ts';
import { closeWsMenu, renameInMenu } from './drop-down.ts';
import { requestDeleteWs } from './question.ts';

function openMenu(x: number, y: number, items: MenuItem[]): void {
  kbCtxMenu(x, y, items).classList.add('ws-ctx');
}

function leavingItem(label: string, action: () => unknown, danger = false): MenuItem {
  const fn = () => {
    closeWsMenu();
    action();
  };
  return { label, fn, danger };
}

const deleteItem = (id: string) => leavingItem(t('deleteWs'), () => requestDeleteWs(id), true);

export function openWsCtx(x: number, y: number, id: string): void {
  const isShared = listed(workspaceState.WORKSPACES, id)?.shareId;
  const share = isShared ? 'Compartir espacio de trabajo con otra persona…' : 'Compartir espacio de trabajo…';
  openMenu(x, y, [
    leavingItem('Nuevo espacio de trabajo', newWorkspace),
    { label: t('rename'), fn: () => renameInMenu(id) },
    leavingItem(share, () => outside.share.shareProject(id)),
    deleteItem(id),
  ]);
}

/** Opens the menu of a workspace's card in the manager's overview. */
export function openDashWsCtx(x: number, y: number, id: string): void {
  openMenu(x, y, [leavingItem('Ocultar espacio', () => ocultaDelPanel(id)), deleteItem(id)]);
}

/** Closes these menus. Any other floating menu stays. */
export function closeWsCtx(): void {
  if (document.querySelector('.ws-ctx')) closeKbCtx();
}
