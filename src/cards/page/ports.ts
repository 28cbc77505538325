// The window, as cards at work need it.
import {
  answerLines,
  boardView,
  kbCardAttachments,
  kbFilePaths,
  kbRespAbiertas,
  openPillStates,
  session,
  startSweep,
} from '../../board/page/index.ts';
import { isReviewed, nuevaClaveLinea } from '../../chat/page/index.ts';
import { allLivePanels, chatState, convOf, hostOf, isSharedChat, liveChats } from '../../conversations/page/index.ts';
import { quietly, runnerParts } from '../../turns/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { buildWsInBackground, newcomers, openWorkspace, workspaceState } from '../../workspaces/page/index.ts';
import type { CardChats, CardPorts, Spaces } from '../ports.ts';
import { agents } from './agents.ts';
import { outside } from './outside.ts';

const chats: CardChats = {
  all: () => allLivePanels().map(hostOf),
  manager: () => liveChats()[0],
  index: () => (chatState._convsLoaded ? chatState.conversations : undefined),
  isWhole: () => chatState._convsLoaded && !chatState._convStorePartial,
  isShared: isSharedChat,
  hasWorkspaceFolder: ({ panel }) =>
    !workspaceState.activeFolderMissing || chatState.panels.every((shown) => shown !== panel),
  openFailures() {
    const stateOf = openPillStates();
    return (convId) => stateOf(convOf(convId)) === 'err';
  },
};

const isMounted = (wsId: string) => wsId === workspaceState.activeWsId && chatState.panels.length > 0;

const spaces: Spaces = {
  list: () => workspaceState.WORKSPACES,
  activeWsId: () => workspaceState.activeWsId,
  isRebuilding: () => workspaceState.wsRebuilding,
  isMounted,
  buildWsInBackground(wsId) {
    if (wsId !== workspaceState.activeWsId) return buildWsInBackground(wsId);
    // The page may have started in another view, with no workspace beneath it.
    if (!isMounted(wsId)) quietly(() => openWorkspace(wsId, true));
    return isMounted(wsId);
  },
};

export function cardPorts(): CardPorts {
  const { api, clock, storage } = outside;
  return {
    clock,
    storage,
    live: session.live,
    board: boardView,
    isRunElsewhere: session.isRunElsewhere,
    chats,
    spaces,
    agents,
    runner: runnerParts(),
    newcomers,
    saveBoard: () => session.kbWriteNow(null, true).ok,
    abort: api.abort,
    nuevaClaveLinea,
    isReviewed,
    kbConfirmaLineaDeTarjetas: answerLines.kbConfirmaLineaDeTarjetas,
    kbBarridoParaRevisar: startSweep,
    kbCardAttachments,
    kbFilePaths,
    attachDelete: api.attachDelete,
    kbRespAbiertas,
    toast: showToast,
  };
}
