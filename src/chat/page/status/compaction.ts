import { COMPACT_MARKER } from '../../../conversations/index-entry.ts';
import { isCompactionNote } from '../../../conversations/message-kinds.ts';
import {
  type ChatPanel,
  chatState,
  followEnd,
  persistConversation,
  resumeFollowing,
} from '../../../conversations/page/index.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { addMsg, antesDeLaCola } from '../messages/index.ts';
import { outside } from '../outside.ts';

const MANAGER_CHAT = '__zuv_manager__';
const NOTE =
  ' [The app auto-compacted older history here — a summary now replaces old messages. Review the full history/context if needed.]';

/** False when the chat has had its notice. */
function addNotice(panel: ChatPanel, history: ChatMessage[]): boolean {
  if (history.some(isCompactionNote)) return false;
  const content = COMPACT_MARKER + NOTE;
  history.push({ role: 'assistant', content });
  const notice = addMsg(panel, 'assistant', content);
  // As in the history: before the reply that is on its way, and before what is queued.
  if (panel.statusEl?.parentElement === panel.messages) panel.statusEl.before(notice);
  else antesDeLaCola(panel.messages, notice);
  return true;
}

export function noteCompaction(convId: string | undefined): void {
  if (!convId) return;
  const { manager } = outside;
  // A panel that is still reading its history cannot tell whether that holds the notice.
  const panel = chatState.panels.find((open) => open.convId === convId && !open._hydrating);
  if (panel) {
    if (!addNotice(panel, panel.history)) return;
    followEnd(panel);
    void persistConversation(panel);
  } else if (convId === MANAGER_CHAT && manager.panel && addNotice(manager.panel, manager.history)) {
    resumeFollowing(manager.panel);
    followEnd(manager.panel);
    manager.saveHistory();
  }
}
