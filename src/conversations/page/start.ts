import type { PageContext } from '../../bridge/page/index.ts';
import { startHistory } from './actions/history.ts';
import { agentHost } from './agent-host.ts';
import { startGrid } from './grid/start.ts';
import { followMergedChats } from './merged-chats.ts';
import { startDrafts } from './panels/drafts.ts';
import { serveAgents } from './panels/hosts.ts';
import { outside, type Ports } from './panels/outside.ts';
import { isChatGone } from './record/bind.ts';
import { draftsInPanels } from './record/drafts.ts';
import { undoReplacingBy } from './record/load.ts';
import { undoOfReplacing } from './record/reopen.ts';
import { followStoreNotices } from './store-notices.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  serveAgents(agentHost);
  startDrafts(draftsInPanels, isChatGone);
  followStoreNotices(context);
  followMergedChats();
  undoReplacingBy(undoOfReplacing);
  startGrid();
  startHistory();
}
