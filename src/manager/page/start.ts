import type { PageContext } from '../../bridge/page/index.ts';
import { addView, type Neighbours } from '../../conversations/page/index.ts';
import { $ } from '../../ui/page/index.ts';
import { startManagerChat, zuvPanel } from './chat/index.ts';
import { outside } from './outside.ts';
import { renderZuvBoard, scheduleRenderZuvBoard } from './overview/index.ts';

/** The next start opens on this view if the user left it there. */
const MANAGER = 'zuv';

export const managerView: Neighbours['managerView'] = { showList() {}, scheduleRenderZuvBoard };

/** Comes after the turns and the cards. */
export function start(context: PageContext, ports: Neighbours): void {
  Object.assign(outside, context, ports);
  startManagerChat();
  addView({
    name: MANAGER,
    level: 'ground',
    element: () => $('zuvView'),
    chat: () => zuvPanel,
    onShow() {
      if (!zuvPanel.el.isConnected) $('zuvView').append(zuvPanel.el);
      renderZuvBoard();
    },
  });
}
