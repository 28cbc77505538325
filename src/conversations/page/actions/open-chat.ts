import { pause } from '../../../base/clock.ts';
import { livesIn } from '../../actions/listing.ts';
import type { ConversationIndexEntry } from '../../records.ts';
import { waits } from '../../waits.ts';
import { focusPanel, spotlightPanel } from '../grid/selection.ts';
import { convOf } from '../panels/chat-index.ts';
import { allLivePanels, holdsChat } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { workspaceState } from '../panels/workspaces.ts';
import { loadConversation, panelForChat } from '../record/load.ts';

/** Counts the chats that were opened: one that still waits for its workspace, or its find, gives way to the next. */
let openings = 0;

export const homeOf = (chat: Pick<ConversationIndexEntry, 'folder' | 'sharedClone'>) =>
  workspaceState.WORKSPACES.find(({ folder }) => livesIn(chat, folder));

function panelHolding(convId: string | null): ChatPanel | undefined {
  return convId ? chatState.panels.find((panel) => holdsChat(panel, convId)) : undefined;
}

type Follow = (panel: ChatPanel) => void;

async function onceLoaded(panel: ChatPanel, convId: string, opening: number, then: Follow): Promise<void> {
  do {
    await pause(outside.clock, waits.beforeFind);
    if (opening !== openings || panelHolding(convId) !== panel) return;
  } while (panel._layoutConvId || panel._hydrating);
  then(panel);
}

/**
 * Shows a chat in the workspace where it lives, and answers the panel that has it. `then` gets the panel once the chat
 * is loaded, unless another was opened meanwhile.
 */
export async function openConvFromSearch(
  hit: { id: string; folder?: string | null; wsId?: string },
  then?: Follow,
): Promise<ChatPanel | undefined> {
  const known = convOf(hit.id);
  if (!known) return undefined;
  const opening = ++openings;
  // Two workspaces may share a folder.
  const home = workspaceState.WORKSPACES.find(({ id }) => id === hit.wsId) ?? homeOf({ ...known, folder: hit.folder });
  const { activeWsId } = workspaceState;
  const wsId = home?.id ?? activeWsId;
  // Also the one that is open: another view may cover it, or have kept it from being built.
  if (wsId) outside.workspaces.openWorkspace(wsId);
  // Where its panel is there at once, the next words are meant for it.
  if (wsId !== activeWsId && !panelHolding(hit.id)) {
    await pause(outside.clock, waits.workspaceSettles);
    if (opening !== openings || wsId !== workspaceState.activeWsId) return undefined;
  }
  const chat = convOf(hit.id);
  if (!chat) return undefined;

  let target = panelHolding(chat.id);
  if (target) {
    focusPanel(target);
  } else {
    const { activePanel, panels } = chatState;
    // A chat of no workspace never takes the place of another.
    const replaceable = home ? [...(activePanel ? [activePanel] : []), ...panels] : [];
    // One that is open out of view is only revealed, and needs no panel here.
    const isOpen = allLivePanels().some((panel) => holdsChat(panel, chat.id));
    const panel = (isOpen && panels[0]) || panelForChat(replaceable);
    target = (await loadConversation(panel, chat)) ?? undefined;
  }
  if (target) spotlightPanel(target);
  if (target && then) void onceLoaded(target, chat.id, opening, then);
  return target;
}
