import type { PageContext } from '../../bridge/page/index.ts';
import { startActions } from './actions/index.ts';
import { agentHost } from './agent-host.ts';
import { startDrafts } from './drafts.ts';
import { startGrid } from './grid/index.ts';
import { serveAgents } from './hosts.ts';
import { followMergedChats } from './merged-chats.ts';
import { outside, type Ports } from './outside.ts';
import { draftsInPanels, isChatGone } from './record/index.ts';
import { followStoreNotices } from './store-notices.ts';
import { startTransfer } from './transfer/index.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  serveAgents(agentHost);
  startDrafts(draftsInPanels, isChatGone);
  followStoreNotices(context);
  followMergedChats();
  startGrid();
  startActions();
  startTransfer();
}
