// Whether the manager's overview lists a workspace.
import { workspaceState } from '../../../conversations/page/index.ts';
import { listed } from '../../list.ts';
import { guardaMetadatosWs } from './save.ts';

export function ocultaDelPanel(id: string): void {
  const workspace = listed(workspaceState.WORKSPACES, id);
  if (!workspace) return;
  workspace.dashHidden = true;
  guardaMetadatosWs();
}

/** Shows a workspace in the overview again. Only for the paths on which the user opens it. */
export function muestraEnPanel(id: string): void {
  const workspace = listed(workspaceState.WORKSPACES, id);
  if (!workspace?.dashHidden) return;
  delete workspace.dashHidden;
  guardaMetadatosWs();
}
