// The session and the answer lines, tied to this page.
import { allLivePanels, chatState, sueltaModeloDeTarjeta } from '../../conversations/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { kbUiEnviaADisco, startState } from '../../workspaces/page/index.ts';
import { createAnswerLines } from '../lines/index.ts';
import { createBoardSession } from '../session/index.ts';
import { isEditing, refreshEditor } from './editor/index.ts';
import { kbSyncEmbeds, redrawPurged } from './embeds/index.ts';
import { answerLines, outside, session } from './outside.ts';
import { renderBoardName, renderKanban, repaintIfShown } from './view/index.ts';

function repaint(): void {
  renderBoardName();
  renderKanban();
}

export function openSession(): void {
  const { api, storage, clock } = outside;
  const opened = createBoardSession({
    api,
    storage,
    clock,
    screen: { repaint, syncEmbeds: kbSyncEmbeds, isEditing, refreshEditor },
    chats: {
      areLoaded: () => chatState._convsLoaded,
      inMemory: () => [chatState.conversations, ...allLivePanels().flatMap(({ history, queue }) => [history, queue])],
      save: () => true,
      redrawPurged,
    },
    rebase: startState._zuvRebase,
    flushLayout: () => void kbUiEnviaADisco(true),
    releaseCardModels: () => allLivePanels().forEach(sueltaModeloDeTarjeta),
    toast: showToast,
    logError: console.error,
  });
  Object.assign(session, opened);
  Object.assign(
    answerLines,
    createAnswerLines({
      session,
      clock,
      storage,
      convLinesOnDisk: (keys) => api.convLinesOnDisk(keys),
      repaint: repaintIfShown,
    }),
  );
}
