import type { PageContext } from '../../bridge/page/index.ts';
import { startState } from '../../conversations/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { settle } from '../settle.ts';
import { waits } from '../waits.ts';
import { startFolders } from './folder/start.ts';
import { startLayout } from './layout/start.ts';
import { startWsMenu } from './menu/start.ts';
import { startNewcomers } from './newcomers.ts';
import { outside, type Ports } from './outside.ts';
import { followRoot, tellOfDeletions } from './root.ts';

const MOVED_NOTICE = 'Carpeta raíz de datos movida: rutas actualizadas';

/**
 * Brings page storage in line with the data root. It is the page script's first statement: nothing may read page
 * storage before it.
 */
export function settleStoredState(context: PageContext): void {
  context.storage = settle({ ...context, showToast }, startState);
}

/** Tells the user of a moved data root. The paths themselves were rewritten by `settleStoredState`. */
export function rebaseWsFolders({ clock }: PageContext): void {
  if (startState._rootMovedTo) clock.after(waits.movedNotice, () => showToast(MOVED_NOTICE));
}

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  startWsMenu();
  startFolders();
  startNewcomers();
  startLayout();
  followRoot();
  tellOfDeletions();
}
