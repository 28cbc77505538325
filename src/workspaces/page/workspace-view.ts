import type { Neighbours } from '../../conversations/page/index.ts';
import { addWorkspace } from './folder/choose.ts';
import { muestraEnPanel } from './layout/dashboard.ts';
import { openWorkspace } from './layout/open.ts';
import { guardaMetadatosWs, persistWs } from './layout/save.ts';

/** Workspaces, as the chats in them see them. */
export const workspaceView: Neighbours['workspaces'] = {
  openWorkspace,
  addWorkspace,
  muestraEnPanel,
  persistWs,
  guardaMetadatosWs,
};
