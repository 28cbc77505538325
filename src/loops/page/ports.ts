// The window, as loops need it.
import { appModel, appModelSettled, modelDisplayName } from '../../accounts/page/index.ts';
import { isAgentWorking } from '../../board/page/index.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import { convOf } from '../../conversations/page/index.ts';
import { judge } from '../../turns/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { checkFolder, newcomers, workspaceState } from '../../workspaces/page/index.ts';
import { reportOf } from '../agent/reports.ts';
import type { LoopPorts } from '../ports.ts';
import { loopPanel, tell } from './chat/index.ts';
import { outside } from './outside.ts';
import { renderLoopsView } from './view/index.ts';

let isRepaintDue = false;

/** Draws the loops once for all that changes in one moment: after a night, a hundred may be due. */
function repaintLoops(): void {
  if (isRepaintDue) return;
  isRepaintDue = true;
  queueMicrotask(() => {
    isRepaintDue = false;
    renderLoopsView();
  });
}

export function loopPorts(): LoopPorts {
  const { api, clock, storage, managerView, turnContext, rulesTail } = outside;
  return {
    clock,
    storage,
    api,
    workspaces: () => workspaceState.WORKSPACES,
    newcomers,
    checkFolder,
    isOnline: () => navigator.onLine,
    requestTurn: api.requestTurn,
    chats: {
      titleOf(convId) {
        const chat = convOf(convId);
        return chat && titleOf(chat);
      },
      messages: async (convId) => (await api.convGet(convId)) ?? [],
      isAgentWorking,
    },
    models: { appModel, appModelSettled, displayName: modelDisplayName, judge },
    context: () => turnContext(loopPanel),
    rulesTail,
    report: (line) => tell(reportOf(line)),
    toast: showToast,
    repaint() {
      repaintLoops();
      managerView.scheduleRenderZuvBoard();
    },
  };
}
