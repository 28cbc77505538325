// Puts every agent back on the application's model: once for each profile, and whenever the user asks.
import { attempt } from '../../../base/answer.ts';
import { writeStored } from '../../../base/storage.ts';
import type { PageContext } from '../../../bridge/page/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import { saveConversations } from '../panels/chat-index.ts';
import { liveChats } from '../panels/hosts.ts';
import { agentPanels, allLivePanels } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { APP_MODEL_CHATS_KEY, ownModel } from './own-model.ts';
import { updateModelPill } from './pill.ts';

const DONE_KEY = 'modelosAgentesRestablecidos1530';
const RESET_LABEL = 'Redezod restablecidos';

/**
 * Clears the agents' own models, and answers how many there were, in the index and on the panels. A borrowed model
 * stays until its turn ends.
 */
function clearOwnModels(panels: ChatPanel[]): number {
  const chats = chatState.conversations.filter(({ model }) => model);
  const cleared = chats.length + panels.filter(ownModel).length;
  for (const chat of chats) delete chat.model;
  for (const panel of panels) {
    panel._modelosVetados = undefined;
    if (panel._modeloDeTarjeta) panel._modeloPropio = null;
    else panel.model = null;
    updateModelPill(panel);
  }
  return cleared;
}

/** Marks a new profile as one that was reset. On an old data root its agents' models are the user's own choices. */
export function spareAgentModels({ storage }: Pick<PageContext, 'storage'>): void {
  writeStored(storage, DONE_KEY, '1');
}

/** Gives all agents the application's model again, at the start: at each one until its save has succeeded. */
export async function restableceModelosDeAgentes(): Promise<void> {
  const { storage } = outside;
  if (!chatState._convsLoaded || chatState._convStorePartial) return;
  // A marker that cannot be read may well be there.
  if (attempt(() => storage.getItem(DONE_KEY)) !== null) return;
  const cleared = clearOwnModels(agentPanels());
  // No save without need: the start waits for it, and after a failed one the next start would clear the user's choices.
  if (cleared === 0 || (await saveConversations())?.ok !== false) writeStored(storage, DONE_KEY, '1');
}

/**
 * Gives all agents the application's model at the user's own request, also the manager, and drops the choices of it.
 */
export function resetAgentModels(): void {
  const panels = allLivePanels();
  const cleared = clearOwnModels(panels);
  for (const panel of panels) panel._modeloAppPendiente = undefined;
  for (const chat of liveChats()) chat.saveModel();
  writeStored(outside.storage, APP_MODEL_CHATS_KEY, null);
  void saveConversations();
  showToast(`${RESET_LABEL} (${cleared})`);
}
