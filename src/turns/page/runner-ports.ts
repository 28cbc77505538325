// The window, as the runner needs it.
import {
  appModel,
  appModelSettled,
  MODEL_CATALOG,
  modelDisplayName,
  modelState,
  opusPorDefecto,
} from '../../accounts/page/index.ts';
import { isBoardOnDisk } from '../../board/page/index.ts';
import { isPasting, nuevaClaveLinea } from '../../chat/page/index.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { allPanels, chatState, hostOf, liveChats, saveClosedChat } from '../../conversations/page/index.ts';
import { isUnknownHistory, sentLists } from '../../conversations/record/sent-lists.ts';
import { showToast } from '../../ui/page/index.ts';
import { checkFolder, newcomers, panelFolder, workspaceState } from '../../workspaces/page/index.ts';
import type { TurnAnswer, TurnRequest } from '../records.ts';
import type { Chats, Models, RunnerPorts } from '../runner/ports.ts';
import { outside } from './outside.ts';

/**
 * Whether the folder that the chat names when this answers is there, or it names none. A rename is told to one
 * question only, and a save may undo it, so the answer about the folder that it named before proves nothing.
 */
async function hasRunFolder(host: ChatHost): Promise<boolean> {
  const asked = host.folder();
  if (!asked) return true;
  const place = await checkFolder(asked);
  if (!host.isCurrent()) return false;
  const named = host.folder();
  if (place && place === named) return true;
  return named !== asked && hasRunFolder(host);
}

/**
 * Sends a turn to the engine. `messages` is the chat's live history, of which only what the store lacks is sent.
 * Rejects when the call itself fails.
 */
async function requestTurn(request: TurnRequest): Promise<TurnAnswer> {
  const { api } = outside;
  const { messages = [], ...rest } = request;
  const changes = sentLists.changesOf(request.convId ?? '', messages);
  const answer = changes && (await api.requestTurn({ ...rest, changes }));
  return answer && !isUnknownHistory(answer) ? answer : api.requestTurn(request);
}

const panelOf = ({ panel }: ChatHost) => allPanels().find((live) => live === panel);

const chats: Chats = {
  all: () => allPanels().map(hostOf),
  manager: () => liveChats()[0],
  ownFolder(host) {
    const panel = panelOf(host);
    return panel && panelFolder(panel);
  },
  hasWorkspaceFolder(host) {
    const panel = panelOf(host);
    return !panel || !chatState.panels.includes(panel) || !workspaceState.activeFolderMissing;
  },
  hasRunFolder,
  isPasting(host) {
    const panel = panelOf(host);
    return panel !== undefined && isPasting(panel);
  },
  index: () => (chatState._convsLoaded ? chatState.conversations : undefined),
  saveClosed: saveClosedChat,
  _convFinalizing: chatState._convFinalizing,
};

export const judge: Models['judge'] = () => {
  const small = outside.subtaskModel();
  const isSmall = small.startsWith('claude');
  return { model: isSmall ? small : opusPorDefecto(), isSmall };
};

const models: Models = {
  appModel,
  appModelSettled,
  displayName: modelDisplayName,
  judge,
  claudeModels: () => MODEL_CATALOG.claude.models,
  emailOf(house) {
    const { claude, codex, grok } = modelState.zuvAuth;
    return { claude, openai: codex, grok, gemini: undefined }[house]?.email ?? '';
  },
};

export function runnerPorts(): RunnerPorts {
  const { api, board, loops, managerView, share, telegram } = outside;
  return {
    ...outside,
    chats,
    models,
    newcomers,
    requestTurn,
    isShared: share.isShared,
    ownersWords: share.ownersWords,
    shareSyncNow: share.shareSyncNow,
    turnOver: telegram.turnOver,
    nuevaClaveLinea,
    isLoopRunning: loops.isRunning,
    repaintOverview: managerView.scheduleRenderZuvBoard,
    toast: showToast,
    logError: (what, failure) => console.error(what, failure),
    showWorking(isWorking) {
      api.setBusy(isWorking);
      document.body.classList.toggle('agents-working', isWorking);
    },
    onNextFrame: (run) => void requestAnimationFrame(run),
    isWeb: api.webMode,
    onOnline: (run) => window.addEventListener('online', run),
    board,
    isBoardOnDisk,
  };
}
