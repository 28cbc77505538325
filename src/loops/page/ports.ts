// The window, as loops need it.
import { appModel, appModelSettled, modelDisplayName } from '../../accounts/page/index.ts';
import { isAgentWorking } from '../../board/page/index.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import { convOf } from '../../conversations/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { checkFolder, newcomers, workspaceState } from '../../workspaces/page/index.ts';
import type { LoopPorts } from '../ports.ts';
import { loopPanel, report } from './chat/index.ts';
import { outside } from './outside.ts';
import { renderLoopsView } from './view/index.ts';

export function loopPorts(): LoopPorts {
  const { api, clock, storage, managerView, turnContext, rulesTail } = outside;
  return {
    clock,
    storage,
    api,
    workspaces: () => workspaceState.WORKSPACES,
    newcomers,
    checkFolder,
    requestTurn: api.requestTurn,
    chats: {
      titleOf(convId) {
        const chat = convOf(convId);
        return chat && titleOf(chat);
      },
      messages: async (convId) => (await api.convGet(convId)) ?? [],
      isAgentWorking,
    },
    models: { appModel, appModelSettled, displayName: modelDisplayName },
    context: () => turnContext(loopPanel),
    rulesTail,
    report,
    toast: showToast,
    repaint() {
      renderLoopsView();
      managerView.scheduleRenderZuvBoard();
    },
  };
}
