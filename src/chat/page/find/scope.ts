// What the find bar searches, and for how long that is in front.
import {
  areChatsInFront,
  type ChatPanel,
  chatIdOf,
  chatState,
  holdsChat,
  viewInFront,
} from '../../../conversations/page/index.ts';

export interface Scope {
  container: HTMLElement;
  /** Absent for a card. */
  panel?: ChatPanel;
  /** Whether it is in view, and still shows what it showed when the bar opened. */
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
  return {
    container: panel.messages,
    panel,
    stands: () => areChatsInFront() && chatState.panels.includes(panel) && showsSameChat(),
  };
}

export function scopeInFront(): Scope | undefined {
  const view = viewInFront();
  const panel = view?.chat?.();
  if (!panel) return undefined;
  return areChatsInFront()
    ? panelScope(panel)
    : { container: panel.messages, panel, stands: () => viewInFront() === view };
}

export function openCard(): Scope | undefined {
  const container = document.getElementById('kbEdContent');
  const view = viewInFront();
  return container ? { container, stands: () => viewInFront() === view } : undefined;
}
