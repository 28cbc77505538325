import { attemptAsync } from '../../base/answer.ts';
import { APP_NAME } from '../../base/product.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { openGlobalSearch } from '../../chat/page/index.ts';
import { addView, type Neighbours, scrollToBottom } from '../../conversations/page/index.ts';
import { $, showToast } from '../../ui/page/index.ts';
import { linkWorkspaceFolders, workspaceState } from '../../workspaces/page/index.ts';
import { startManagerChat, zuvPanel } from './chat/index.ts';
import { outside } from './outside.ts';
import { scheduleRenderZuvBoard, startOverview } from './overview/index.ts';
import { hasSection, markPlace, openSection, showOverview, startSections } from './sections/index.ts';
import { MANAGER } from './view-name.ts';

const NOTICE = 3000;

const notThere = (list: string) => `Esta versión de ${APP_NAME} no puede abrir «${list}».`;

export const managerView: Neighbours['managerView'] = {
  showList(list, wsId) {
    if (hasSection(list)) openSection(list, wsId);
    else showToast(notThere(list), NOTICE);
  },
  scheduleRenderZuvBoard,
};

function onShow(): void {
  if (!zuvPanel.el.isConnected) $('zuvView').append(zuvPanel.el);
  showOverview();
  scrollToBottom(zuvPanel);
  // What changes there shows in the overview.
  void attemptAsync(() => outside.api.watchDash(workspaceState.WORKSPACES.map(({ folder }) => folder)));
  linkWorkspaceFolders();
}

/** Comes after the turns and the cards. */
export function start(context: PageContext, ports: Neighbours): void {
  Object.assign(outside, context, ports);
  startManagerChat();
  startOverview();
  startSections();
  addView({
    name: MANAGER,
    level: 'ground',
    element: () => $('zuvView'),
    chat: () => zuvPanel,
    find: openGlobalSearch,
    onShow,
    onChange(isInFront) {
      markPlace();
      if (isInFront) scheduleRenderZuvBoard();
    },
  });
}
