import { eraseChats } from '../actions/delete.ts';
import { abortTurn, chatIdOf } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { clearPanel } from './clear.ts';
import { canClose, closePanel } from './close.ts';
import { activate, isInView } from './holders.ts';

/**
 * Deletes chats for good; the user was asked. `panels` says what becomes of those in view that show one; the last never
 * closes.
 */
export function deleteChats(convIds: ReadonlySet<string>, panels: 'close' | 'clear'): void {
  if (convIds.size === 0) return;
  const showing = chatState.panels.filter((panel) => convIds.has(chatIdOf(panel) ?? ''));
  eraseChats(convIds);
  for (const panel of showing) {
    if (panels === 'close' && canClose(panel)) closePanel(panel);
    else clearPanel(panel);
  }
  outside.workspaces.persistWs({ allowBlank: true });
}

/**
 * Deletes the panel's chat, also one that was never saved. The panel closes with it, but the last one is only emptied.
 */
export function deleteChat(panel: ChatPanel): void {
  const convId = chatIdOf(panel);
  if (convId) {
    deleteChats(new Set([convId]), 'close');
  } else {
    abortTurn(panel, 'se eliminó el chat');
    // First, or the close would save these messages as a new chat.
    clearPanel(panel);
    closePanel(panel);
  }
  if (isInView(panel)) activate(panel);
}
