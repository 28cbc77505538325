import type { ChatHost } from '../../conversations/live/host.ts';
import { esperaPropia } from '../../conversations/unanswered.ts';
import type { KanbanCard } from '../records.ts';

/** Whether the card's own agent still goes on with it. `chats`: the live ones, those in view first. */
export function kbSuAgenteSigue(chats: readonly ChatHost[], card: KanbanCard): boolean {
  const panel = chats.find((chat) => chat.isAgentOf(card))?.panel;
  return Boolean(panel?._turnTaskCards?.has(card.id) && (panel.busy || panel._finalizing || esperaPropia(panel)));
}
