import { type Answer, attemptAsync } from '../../base/answer.ts';
import * as chat from '../../chat/page/index.ts';
import type { ChatHost } from './chat-host.ts';
import { convOf } from './chat-index.ts';
import { aplicaModeloDeTarjeta } from './model/index.ts';
import type { ChatPanel } from './panel.ts';
import { drawMessage, persistConversation } from './record/index.ts';
import { panelRunFolder } from './run-folder.ts';
import { savePanelQueues } from './stored-queues.ts';

const isOk = async (save: () => Promise<Answer | undefined>) => Boolean((await attemptAsync(save))?.ok);

export function agentHost(panel: ChatPanel): ChatHost {
  const entry = () => convOf(panel.convId);
  return {
    panel,
    keys: () => ({ turn: panel.convId, doneLine: panel.convId ?? '', queue: panel.convId }),
    history: () => panel.history,
    isCurrent: () => !panel._disposed,

    folder: () => panelRunFolder(panel),
    takeModel() {
      aplicaModeloDeTarjeta(panel);
      return panel.model;
    },
    saveModel: () => void persistConversation(panel),

    save: () => isOk(() => persistConversation(panel)),
    // With a list to prove, even an empty one, the answer speaks of the file.
    saveProven: (proof) => isOk(() => persistConversation(panel, { ...proof, messages: proof.messages ?? [] })),
    saveQueue: savePanelQueues,

    hasStopMark: () => Boolean(entry()?.userStopped),
    setStopMark(stopped) {
      Object.assign(entry() ?? {}, { userStopped: stopped ? 1 : undefined });
    },
    pendingContinuation() {
      const { pendingContinue, pendingActs = [], pendingDirs = [] } = entry() ?? {};
      return pendingContinue ? { acts: pendingActs, dirs: pendingDirs } : null;
    },
    setPendingContinuation(next) {
      const fields = { pendingContinue: next ? 1 : undefined, pendingActs: next?.acts, pendingDirs: next?.dirs };
      Object.assign(entry() ?? {}, fields);
    },
    word: (note) => note,

    draw(message) {
      const bubble = drawMessage(panel, message);
      if (bubble) chat.appendSkillsMeta(bubble, message.skillsUsed);
    },
    setBusy: (busy) => chat.setPanelBusy(panel, busy),
    showStatus(reqId, task) {
      chat.registerProgress(reqId, panel);
      chat.showStatus(panel);
      chat.calibratePct(chat.pctKeyOf(panel), task);
    },
    showNews: (news) => chat.showNews(panel, news),
    showStopping: () => panel.statusEl && chat.showStopping(panel.statusEl),
    clearProgress: (reqId) => chat.clearProgress(reqId, panel),
    clearStatus: () => chat.clearStatus(panel),
  };
}
