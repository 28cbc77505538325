// An agent's chat in the grid, as its turns know it.
import { type Answer, attemptAsync } from '../../base/answer.ts';
import { randomBase36 } from '../../base/ids.ts';
import * as chat from '../../chat/page/index.ts';
import { paraChat } from '../../turns/runner/para-zuv.ts';
import type { ChatHost } from '../live/host.ts';
import { chatScreen } from './chat-screen.ts';
import { composerOf } from './composer.ts';
import { aplicaModeloDeTarjeta } from './model/card-model.ts';
import { updatePlaceholder } from './panel-name.ts';
import { convOf } from './panels/chat-index.ts';
import { outside } from './panels/outside.ts';
import type { ChatPanel } from './panels/panel.ts';
import { panelRunFolder } from './panels/run-folder.ts';
import { onItsWay } from './panels/store-calls.ts';
import { persistConversation } from './record/persist.ts';
import { savePanelQueues } from './stored-queues.ts';

/**
 * No answer at all counts as a failure, like one that is not `ok`.
 */
const isOk = async (save: () => Promise<Answer | undefined>) => Boolean((await attemptAsync(save))?.ok);

/** The name under which the chat's repairs are counted. Before its first save a chat has none of its own. */
function repairKeyOf(panel: ChatPanel): string {
  if (panel.convId) return panel.convId;
  // Made once and then kept, so the count goes on under one key until the chat has an id.
  panel._repairKey ||= `p${randomBase36(5)}`;
  return panel._repairKey;
}

/**
 * The members read the panel and the index when they are called, since a new chat gets its id
 * later. The two spreads come last, so a member of the same name in them would win.
 */
export function agentHost(panel: ChatPanel): ChatHost {
  // Nothing is found for a new chat or one that left the index. Setters then write to a throwaway
  // object, and getters fall back to defaults.
  const entry = () => convOf(panel.convId);
  return {
    panel,
    // Before the first save `turn` and `queue` are null and `doneLine` is empty, but `repairs` has
    // a key even then.
    keys: () => ({
      turn: panel.convId,
      doneLine: panel.convId ?? '',
      repairs: repairKeyOf(panel),
      queue: panel.convId,
    }),
    history: () => panel.history,
    isCurrent: () => !panel._disposed,

    folder: () => panelRunFolder(panel),
    takeModel() {
      // Has to come before the model is read, as it may change it.
      aplicaModeloDeTarjeta(panel);
      return panel.model;
    },
    context: () => outside.turnContext(panel),
    // Without the first check, a card with no agent would match a new chat, as null equals null.
    isAgentOf: ({ agentConvId }) => Boolean(agentConvId) && agentConvId === panel.convId,

    saveModel: () => void persistConversation(panel),

    save: () => isOk(() => persistConversation(panel)),
    // With a list to prove, even an empty one, the answer speaks of the file.
    saveProven: (proof) => isOk(() => persistConversation(panel, { ...proof, messages: proof.messages ?? [] })),
    saveQueue() {
      // A new chat never reads one back. What this writes is the panel's own, so once it is empty it may be erased.
      panel._queueRestored ||= panel.queue.length > 0;
      return savePanelQueues();
    },
    saveLayout() {
      outside.workspaces.persistWs();
      updatePlaceholder(panel);
    },

    hasStopMark: () => Boolean(entry()?.userStopped),
    // Changes the entry in memory only; `saveStopMark` sends it to the store.
    setStopMark(stopped) {
      Object.assign(entry() ?? {}, { userStopped: stopped ? 1 : undefined });
    },
    saveStopMark() {
      // A cleared mark is undefined in the entry and goes out as null, so the store is told of it.
      // Without an entry, a chat never saved has nothing to store and counts as done, while one
      // with an id counts as failed.
      const { id, userStopped = null } = entry() ?? {};
      return id ? isOk(() => onItsWay(outside.api.convUpsertSync({ id, userStopped }))) : !panel.convId;
    },
    state: () => entry()?.state ?? '',
    plan: () => entry()?.planLargo,
    setPlan: (planLargo) => void Object.assign(entry() ?? {}, { planLargo }),
    stuckBudget() {
      const { stuckRestarts = 0, stuckJudged = 0, stuckTold = false } = entry() ?? {};
      return { avisos: stuckRestarts, juicios: stuckJudged, dicho: stuckTold };
    },
    setStuckBudget({ avisos, juicios, dicho }) {
      Object.assign(entry() ?? {}, { stuckRestarts: avisos, stuckJudged: juicios, stuckTold: dicho });
    },
    setRunningTask(state) {
      // Only null clears the task; an empty string would be set as a state.
      if (state === null) chat.clearRunningTask(panel.convId);
      else chat.setRunningTask(panel.convId, state);
    },
    acceptEarlierLines: () => chat.greenifyPriorDoneLines(panel),
    pendingContinuation() {
      const { pendingContinue, pendingActs = [], pendingDirs = [] } = entry() ?? {};
      // The flag decides: lists without it count for nothing, and with it a missing list reads as
      // empty.
      return pendingContinue ? { acts: pendingActs, dirs: pendingDirs } : null;
    },
    setPendingContinuation(next) {
      // Null makes all three fields undefined, so no old list outlives its flag.
      const fields = { pendingContinue: next ? 1 : undefined, pendingActs: next?.acts, pendingDirs: next?.dirs };
      Object.assign(entry() ?? {}, fields);
    },
    word: (note) => paraChat(panel, note),

    ...composerOf(panel),
    ...chatScreen(panel),
  };
}
