// Finds and opens the panels of agents for their cards. What the user has in front stays as it is, and so does the panel
// that they last used: their next words go there.
import { pause } from '../../base/clock.ts';
import { shortened } from '../../base/prose.ts';
import { isPasting } from '../../chat/page/index.ts';
import {
  allLivePanels,
  type ChatPanel,
  chatState,
  convOf,
  holdsChat,
  hostOf,
  loadConversation,
  updatePlaceholder,
} from '../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../conversations/records.ts';
import { addPanelQuietly, builtPanelsOf, dropAgent } from '../../turns/page/index.ts';
import { activeWs, checkFolder, persistWs, workspaceState } from '../../workspaces/page/index.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { Agents } from '../ports.ts';
import { outside } from './outside.ts';

const TITLE_MAX = 60;
/** The time between two looks at whether a chat has come. */
const LOADING_MS = 50;

const workspaceOf = (wsId: string | undefined) => workspaceState.WORKSPACES.find(({ id }) => id === wsId);

const holderOf = (convId: string) => allLivePanels().find((panel) => holdsChat(panel, convId));

const isUntouched = (panel: ChatPanel) =>
  !panel._disposed &&
  panel !== chatState.activePanel &&
  !panel.convId &&
  !panel._layoutConvId &&
  panel.history.length === 0 &&
  panel.input.value === '' &&
  panel.attachments.length === 0 &&
  !isPasting(panel) &&
  !panel._pendingKbCard;

const kbPanelIsTrulyBlank = (panel: ChatPanel) => isUntouched(panel) && !panel._pendingTitle && !panel._kbAutoCreate;

function blankPanelIn(home: Workspace): { panel: ChatPanel; isNew: boolean } {
  const blank = builtPanelsOf(home).find(kbPanelIsTrulyBlank);
  return { panel: blank ?? addPanelQuietly(home), isNew: !blank };
}

async function load(chat: ConversationIndexEntry, home: Workspace): Promise<void> {
  const { panel, isNew } = blankPanelIn(home);
  // With its place claimed before, the chat opens there and nowhere else, and takes neither view nor focus.
  panel._layoutConvId = chat.id;
  await loadConversation(panel, chat);
  if (isNew && isUntouched(panel)) dropAgent(panel);
  else persistWs();
}

export const agents: Agents = {
  async open(convId, wsId) {
    const home = workspaceOf(wsId) ?? activeWs();
    if (!home || !(await agents.hasFolder(home.id))) return undefined;
    // Its workspace may have it, once that is built.
    if (!holderOf(convId)) builtPanelsOf(home);
    const chat = convOf(convId);
    if (chat && !holderOf(convId)) await load(chat, home);
    let panel = holderOf(convId);
    while (panel && panel.convId !== convId) {
      await pause(outside.clock, LOADING_MS);
      panel = holderOf(convId);
    }
    return panel && hostOf(panel);
  },

  async hasFolder(wsId) {
    const folder = workspaceOf(wsId)?.folder;
    return !folder || (await checkFolder(folder)) !== undefined;
  },

  claim(wsId, title) {
    const home = workspaceOf(wsId);
    if (!home) return undefined;
    const { panel, isNew } = blankPanelIn(home);
    const { _pendingTitle: before, model } = panel;
    const token = {};
    const name = shortened(title, TITLE_MAX);
    Object.assign(panel, { _kbAutoCreate: token, _pendingTitle: name });
    updatePlaceholder(panel);
    const holds = () =>
      panel._kbAutoCreate === token && isUntouched(panel) && panel._pendingTitle === name && panel.model === model;
    return {
      host: hostOf(panel),
      holds,
      release() {
        if (panel._kbAutoCreate !== token) return;
        const isUnused = holds();
        panel._kbAutoCreate = null;
        if (isUnused && isNew) {
          dropAgent(panel);
          return;
        }
        if (!panel.convId && panel._pendingTitle === name) panel._pendingTitle = before;
        updatePlaceholder(panel);
      },
    };
  },
};
