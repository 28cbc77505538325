// What the find bar searches, and for how long that is in front.
import { type ChatPanel, chatIdOf, chatState, holdsChat } from '../../../conversations/page/index.ts';
import { outside } from '../outside.ts';

export interface Scope {
  container: HTMLElement;
  /** Absent for a card. */
  panel?: ChatPanel;
  /** It is in view, and still shows what it showed when the bar opened. */
  stands(): boolean;
}

export function panelScope(panel: ChatPanel): Scope {
  const { history } = panel;
  let convId = chatIdOf(panel);
  function showsSameChat(): boolean {
    if (convId) return holdsChat(panel, convId);
    // A new chat gets its id at its first save.
    if (panel.history === history) convId = panel.convId;
    return panel.history === history;
  }
  const isCovered = () => outside.board.isShown() || outside.board.isEditorOpen() || outside.managerView.isShown();
  return {
    container: panel.messages,
    panel,
    stands: () => chatState.panels.includes(panel) && !isCovered() && showsSameChat(),
  };
}

export function scopeInFront(): Scope | undefined {
  if (!outside.managerView.isShown()) return chatState.activePanel ? panelScope(chatState.activePanel) : undefined;
  const { panel } = outside.manager;
  return panel ? { container: panel.messages, panel, stands: () => outside.managerView.isShown() } : undefined;
}

export function openCard(): Scope | undefined {
  const container = document.getElementById('kbEdContent');
  return container ? { container, stands: () => outside.board.isEditorOpen() } : undefined;
}
