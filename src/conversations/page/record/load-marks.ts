// What a panel wears while it loads a chat: its place in the layout, and the model choices that were made before.

import { noLoad } from '../../live/chat.ts';
import { renew } from '../../live/fresh.ts';
import type { ChatPanel } from '../panels/panel.ts';

/**
 * Marks a panel as loading, and answers the load's generation. One that replaces another keeps its baseline, so a
 * choice made meanwhile still counts.
 */
export function markLoad(panel: ChatPanel, convId: string): number {
  const gen = (panel._loadGen ?? 0) + 1;
  if (!panel._cargandoConv) panel._eleccionAntesCarga = panel._eleccionN ?? 0;
  Object.assign(panel, { _loadGen: gen, _layoutConvId: convId, _cargandoConv: convId, _cargandoGen: gen });
  return gen;
}

export const unmarkLoad = (panel: ChatPanel) => renew(panel, noLoad());

/** Gives up a load. The panel stays with the chat that it shows, its turn and its queue. */
export function cancelLoad(panel: ChatPanel): void {
  panel._loadGen = (panel._loadGen ?? 0) + 1;
  unmarkLoad(panel);
}

export function choseDuringLoad(panel: ChatPanel): boolean {
  return Boolean(panel._cargandoConv) && (panel._eleccionN ?? 0) > (panel._eleccionAntesCarga ?? 0);
}
