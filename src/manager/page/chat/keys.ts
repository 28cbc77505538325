// Ctrl+1 leads to the manager, Ctrl+2 to Ctrl+9 to the workspaces in their order.
import { viewWithKeys } from '../../../conversations/page/index.ts';
import { muestraEnPanel, openWorkspace, workspaceState } from '../../../workspaces/page/index.ts';
import { digitOf } from '../../chat/digit.ts';
import { outside } from '../outside.ts';
import { showZuv } from '../sections/index.ts';

/** Opens what has this number. False when there is nothing there. */
function choose(number: number): boolean {
  if (number === 1) {
    showZuv();
    return true;
  }
  const workspace = workspaceState.WORKSPACES[number - 2];
  if (!workspace) return false;
  muestraEnPanel(workspace.id);
  openWorkspace(workspace.id);
  return true;
}

export function startChoiceKeys(): void {
  document.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing || outside.updates.holdsInput() || !viewWithKeys()) return;
    const number = digitOf(event);
    if (number !== undefined && choose(number)) event.preventDefault();
  });
}
