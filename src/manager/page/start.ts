/*
 * Connects the view that fills `#zuvView` to the rest of the page. `start` first fills the shared
 * `outside` object, then starts the parts, and last registers the view with `addView`, whose
 * callbacks refresh it when it is shown or when something changes. `managerView` gives neighbours
 * the two entries they may call.
 */
import { refreshRail, startRail } from '../../accounts/page/index.ts';
import { attemptAsync } from '../../base/answer.ts';
import { session } from '../../board/page/index.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { openGlobalSearch } from '../../chat/page/find/index.ts';
import { addView, type Neighbours, resetAgentModels, runUndo } from '../../conversations/page/index.ts';
import { $ } from '../../ui/page/index.ts';
import { linkWorkspaceFolders, workspaceState } from '../../workspaces/page/index.ts';
import { startManagerChat } from './chat/index.ts';
import { outside } from './outside.ts';
import { scheduleRenderZuvBoard, startOverview } from './overview/index.ts';
import { chatInView, markPlace, openSection, showOverview, startSections } from './sections/index.ts';
import { MANAGER } from './view-name.ts';

export const managerView: Neighbours['managerView'] = {
  showList: openSection,
  scheduleRenderZuvBoard,
};

function onShow(): void {
  showOverview();
  refreshRail();
  // What changes there shows in the overview.
  void attemptAsync(() => outside.api.watchDash(workspaceState.WORKSPACES.map(({ folder }) => folder)));
  linkWorkspaceFolders();
}

/** Comes after the turns and the cards. */
export function start(context: PageContext, ports: Neighbours): void {
  // `onShow` reaches the bridge through `outside.api`, so this has to be filled before the view
  // can be shown. For a key in both objects, `ports` wins, being the later source.
  Object.assign(outside, context, ports);
  startManagerChat();
  startOverview();
  startSections();
  startRail(context, { board: session, resetAgentModels });
  addView({
    name: MANAGER,
    level: 'ground',
    element: () => $('zuvView'),
    chat: chatInView,
    find: openGlobalSearch,
    // A redo gives `false` without touching `runUndo`.
    undo: (redo) => !redo && runUndo(),
    onShow,
    // The mark is renewed even while another view is in front; the repaint is spared then.
    onChange(isInFront) {
      markPlace();
      if (isInFront) scheduleRenderZuvBoard();
    },
  });
}
