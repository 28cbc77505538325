// Gives a workspace its panels: those that it left in the cache, or new ones.
import { attemptAsync } from '../../../base/answer.ts';
import {
  activeWs,
  allLivePanels,
  type ChatPanel,
  chatIdOf,
  chatState,
  convOf,
  gridState,
  holdsChat,
  keptDrafts,
  makePanel,
  restoreDraft,
  workspaceState,
} from '../../../conversations/page/index.ts';
import { isFilled } from '../../../conversations/record/draft.ts';
import type { ConversationIndexEntry } from '../../../conversations/records.ts';
import { chatsOf, type Places } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { indexIsComplete } from './save.ts';

/** Loads a chat into a panel. Given at the start, because a chat that was loaded changes the layout. */
let loadChat: (panel: ChatPanel, chat: ConversationIndexEntry) => Promise<unknown>;

export function loadChatsBy(load: typeof loadChat): void {
  loadChat = load;
}

const EMPTY_WORKSPACE: Places = [null, null, null, null];

/**
 * The chat for which each panel was made. One that failed to load is tried again in its own panel; otherwise every
 * visit would add an empty one.
 */
const madeFor = new WeakMap<ChatPanel, string>();

const isBlank = (panel: ChatPanel) => !chatIdOf(panel) && panel.history.length === 0 && !panel.input.value;

const isInView = (convId: string) => chatState.panels.some((panel) => holdsChat(panel, convId));

export function cacheCurrentWs(): void {
  const workspace = activeWs();
  const panels = [...chatState.panels];
  if (!workspace || panels.length === 0) return;
  workspaceState.wsCache.set(workspace.id, { panels, chats: panels.map(chatIdOf), ...structuredClone(gridState) });
}

export const cachedPanels = (wsId: string): ChatPanel[] => workspaceState.wsCache.get(wsId)?.panels ?? [];

/** The places without the chats that another workspace has open: a chat has one panel, and stays there. */
function withoutChatsOpenElsewhere(places: Places): Places {
  const others = allLivePanels().filter((panel) => !chatState.panels.includes(panel));
  return places.map((id) => (id && others.some((panel) => holdsChat(panel, id)) ? null : id));
}

/** Adds a panel to the workspace that is being built. */
function addPanel(): ChatPanel {
  const panel = makePanel();
  chatState.panels.push(panel);
  return panel;
}

function mountChat(panel: ChatPanel, convId: string | null): void {
  const chat = convId && !isInView(convId) && convOf(convId);
  if (!chat) return;
  madeFor.set(panel, chat.id);
  // Bound before the load starts, so that a save which comes meanwhile sees the chat.
  panel._layoutConvId = chat.id;
  void attemptAsync(() => loadChat(panel, chat));
}

/**
 * Puts the words for chats that were never begun back into their old places. Those that have none any more get panels
 * of their own.
 */
function bringNewDraftsBack({ id }: Workspace): void {
  const blank = chatState.panels.filter((panel) => !chatIdOf(panel));
  for (const [at, draft] of keptDrafts.takeNew(id).entries()) {
    if (isFilled(draft)) restoreDraft(blank[at] ?? addPanel(), draft);
  }
}

function buildFirstTime(workspace: Workspace): void {
  // No shape: the grid then takes this workspace's own sizes, not those of the one that was left.
  gridState.rowCounts = [];
  if (indexIsComplete()) workspace.panels = workspace.panels.filter((id) => !id || convOf(id));
  for (const convId of workspace.panels.length > 0 ? workspace.panels : EMPTY_WORKSPACE) mountChat(addPanel(), convId);
  bringNewDraftsBack(workspace);
}

function addMissingChats(workspace: Workspace): void {
  for (const convId of chatsOf(workspace.panels)) {
    if (!convOf(convId) || isInView(convId)) continue;
    const own = chatState.panels.find((panel) => madeFor.get(panel) === convId && isBlank(panel));
    mountChat(own ?? addPanel(), convId);
  }
}

/** Replaces the panels in view. Laying them out is left to the caller. */
export function mountPanels(workspace: Workspace): void {
  const entry = workspaceState.wsCache.get(workspace.id);
  const cached = cachedPanels(workspace.id);
  chatState.panels.splice(0, chatState.panels.length, ...cached);
  workspaceState.wsRebuilding = true;
  try {
    workspace.panels = withoutChatsOpenElsewhere(workspace.panels);
    if (entry && cached.length > 0) {
      const { rowCounts, rowFr, colFrByRow } = entry;
      Object.assign(gridState, structuredClone({ rowCounts, rowFr, colFrByRow }));
      addMissingChats(workspace);
      entry.panels = [...chatState.panels];
    } else buildFirstTime(workspace);
  } finally {
    workspaceState.wsRebuilding = false;
    workspace._hydrated = chatsOf(workspace.panels).every(isInView);
  }
}
