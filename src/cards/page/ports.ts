// The window, as cards at work need it.
import {
  answerLines,
  boardView,
  kbCardAttachments,
  kbFilePaths,
  openPillStates,
  session,
  startSweep,
} from '../../board/page/index.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { allLivePanels, chatState, convOf, hostOf, liveChats } from '../../conversations/page/index.ts';
import { runnerParts } from '../../turns/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { buildWsInBackground, panelFolder, workspaceState } from '../../workspaces/page/index.ts';
import type { CardChats, CardPorts, Spaces } from '../ports.ts';
import { agents } from './agents.ts';
import { outside } from './outside.ts';

const panelOf = ({ panel }: ChatHost) => allLivePanels().find((live) => live === panel);

const chats: CardChats = {
  all: () => allLivePanels().map(hostOf),
  manager: () => liveChats()[0],
  index: () => (chatState._convsLoaded ? chatState.conversations : undefined),
  hasWorkspaceFolder(host) {
    const panel = panelOf(host);
    if (!panel) return false;
    return chatState.panels.includes(panel) ? !workspaceState.activeFolderMissing : Boolean(panelFolder(panel));
  },
  openFailures() {
    const stateOf = openPillStates();
    return (convId) => stateOf(convOf(convId)) === 'err';
  },
};

const spaces: Spaces = {
  list: () => workspaceState.WORKSPACES,
  activeWsId: () => workspaceState.activeWsId,
  isRebuilding: () => workspaceState.wsRebuilding,
  buildWsInBackground,
};

export function cardPorts(): CardPorts {
  const { api, clock, storage } = outside;
  return {
    clock,
    storage,
    live: session.live,
    board: boardView,
    chats,
    spaces,
    agents,
    runner: runnerParts(),
    abort: api.abort,
    kbConfirmaLineaDeTarjetas: answerLines.kbConfirmaLineaDeTarjetas,
    kbBarridoParaRevisar: startSweep,
    kbCardAttachments,
    kbFilePaths,
    toast: showToast,
  };
}
