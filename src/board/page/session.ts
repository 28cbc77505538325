// The session and the answer lines, tied to this page.
import {
  allLivePanels,
  allPanels,
  chatState,
  hostOf,
  ownPanels,
  sueltaModeloDeTarjeta,
} from '../../conversations/page/index.ts';
import { onMac } from '../../shell/page/index.ts';
import { holdNews, showSentence } from '../../ui/page/index.ts';
import { kbUiEnviaADisco, startState } from '../../workspaces/page/index.ts';
import { waits } from '../../workspaces/waits.ts';
import { createAnswerLines } from '../lines/index.ts';
import { createBoardSession } from '../session/index.ts';
import { refreshEditor } from './editor/fields.ts';
import { isEditing } from './editor/state.ts';
import { kbSyncEmbeds, redrawPurged } from './embeds/embed.ts';
import { answerLines, outside, session } from './outside.ts';
import { storeOver } from './store.ts';
import { renderKanban, repaintIfShown } from './view/paint.ts';
import { isBoardShown } from './view/shown.ts';

/** The messages of every open chat and those that wait, also in the workspaces that are not in view. */
function chatsInMemory(): object[] {
  return allPanels().flatMap((panel) => [hostOf(panel).history(), panel.queue.map(({ msg }) => msg)]);
}

export function openSession(): void {
  const { api, storage, clock } = outside;
  const opened = createBoardSession({
    api: storeOver(api),
    storage,
    clock,
    screen: {
      repaint: renderKanban,
      syncEmbeds: () => outside.cards.inOnePass(kbSyncEmbeds),
      isShown: isBoardShown,
      isEditing,
      refreshEditor,
    },
    chats: {
      areLoaded: () => chatState._convsLoaded,
      inMemory: () => [chatState.conversations, ...chatsInMemory()],
      // The agents' chats are in the conversation store, which the main process empties. The others answer at once.
      save: () => ownPanels().filter((panel) => !hostOf(panel).save()).length === 0,
      redrawPurged,
    },
    rebase: startState._zuvRebase,
    flushLayout: () => void kbUiEnviaADisco(true),
    releaseCardModels: () => allLivePanels().forEach(sueltaModeloDeTarjeta),
    // Before cards have started, nobody works on one. What was left of their tasks looks at the board when it goes on.
    cardsGone: (cards) => outside.cards.kbCardsGone?.(cards),
    toast: showSentence,
    showNews: (text) =>
      void holdNews(clock, onMac() ? text.replaceAll('Ctrl+', '⌘') : text, waits.copyNotice, () => {}),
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
