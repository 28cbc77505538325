import { killTurnsForConvs } from '../../../turns/page/index.ts';
import { persistWs } from '../../../workspaces/page/index.ts';
import { convOf, saveConversations } from '../chat-index.ts';
import { abortTurn, chatIdOf } from '../live-panels.ts';
import { outside } from '../outside.ts';
import type { ChatPanel } from '../panel.ts';
import { chatState } from '../state.ts';
import { clearPanel } from './clear.ts';
import { canClose, closePanel } from './close.ts';
import { guarded, tellFailure } from './failures.ts';
import { activate, isInView } from './holders.ts';

function erase(convId: string): void {
  if (convOf(convId)) {
    chatState.conversations = chatState.conversations.filter(({ id }) => id !== convId);
    void saveConversations();
  }
  const ids = new Set([convId]);
  guarded(() => outside.turns.clearTokenWaitFor(ids));
  killTurnsForConvs(ids);
  outside.api.convDelete(convId).catch((failure) => tellFailure('delete', failure));
}

/** For good; the user was asked. The panel closes with its chat, but the last one is only emptied. */
export function deleteChat(panel: ChatPanel): void {
  const convId = chatIdOf(panel);
  if (convId) erase(convId);
  // A close would save these messages as a new chat.
  else panel.history = [];

  if (canClose(panel)) {
    closePanel(panel);
    return;
  }
  abortTurn(panel, 'se eliminó el chat');
  clearPanel(panel);
  if (!isInView(panel)) return;
  activate(panel);
  persistWs({ allowBlank: true });
}
