// The one gate through which a stored chat gets into a panel. Until its messages are there the panel only wears
// the marks of the load, so one that fails or is overtaken leaves it as it was.
import { withoutSystemNotes } from '../../record/sent.ts';
import type { ChatMessage, ConversationIndexEntry } from '../../records.ts';
import { adoptChat } from '../actions/scope.ts';
import { createPanel } from '../grid/create-panel.ts';
import { setActivePanel } from '../grid/selection.ts';
import { agenteConModeloDeLaApp, ownModel } from '../model/own-model.ts';
import { convOf } from '../panels/chat-index.ts';
import { guarded, tellFailure } from '../panels/failures.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState, pushUndo } from '../panels/state.ts';
import { workspaceState } from '../panels/workspaces.ts';
import { bindChat } from './bind.ts';
import { noteDraftAtStart } from './drafts.ts';
import { activate, canGiveBack, hasWork, holderOf, isAtWork, isFree, isInView, reveal } from './holders.ts';
import { cancelLoad, choseDuringLoad, markLoad, unmarkLoad } from './load-marks.ts';
import { persistConversation } from './persist.ts';
import { drainSoon } from './queue.ts';
import { readStoredHistory } from './stored-history.ts';

/**
 * Answers how to undo that the chat `nextId` takes the panel. Given at the start, because that undo loads a chat, too.
 */
let undoOfReplacing: (panel: ChatPanel, nextId: string) => (() => void) | undefined;

export function undoReplacingBy(make: typeof undoOfReplacing): void {
  undoOfReplacing = make;
}

type Landing = ChatPanel | null | undefined;

interface Request {
  conv: ConversationIndexEntry;
  /** Whether it comes with its workspace. Its agent then goes on where the application's end had cut it. */
  isMount: boolean;
  /** Whether its panel was chosen out of view: it then opens there or nowhere, and moves no view or focus. */
  inBuild: boolean;
  /** Whether it brings back a chat that the user had left, which is no step to undo. */
  isUndo: boolean;
}

const isBuilding = () => workspaceState.wsRebuilding || chatState._bgSwitching;

const hasChat = ({ convId, history }: ChatPanel) => Boolean(convId) || history.length > 0;

const hasDraft = ({ input, attachments }: ChatPanel) => input.value !== '' || attachments.length > 0;

/** Whether a panel can take a chat. What another one waits for there would end. */
function canTake(panel: ChatPanel, { conv, isUndo }: Request): boolean {
  if (panel.convId === conv.id) return !isAtWork(panel);
  return isUndo ? canGiveBack(panel) : !hasWork(panel);
}

/**
 * Finds a panel for a chat: an empty one, else the first of `replaceable` whose chat can make room, else a new one. A
 * draft that has no chat yet stays where it is: nothing would bring it back.
 */
export function panelForChat(replaceable: readonly ChatPanel[]): ChatPanel {
  const isEmpty = (panel: ChatPanel) => isFree(panel) && !hasChat(panel) && !hasDraft(panel);
  const canMakeRoom = (panel: ChatPanel) => isFree(panel) && hasChat(panel) && !hasWork(panel);
  const { activePanel, panels } = chatState;
  if (activePanel && isEmpty(activePanel)) return activePanel;
  return panels.find(isEmpty) ?? replaceable.find(canMakeRoom) ?? createPanel();
}

function openElsewhere(request: Request): Promise<Landing> {
  const panel = panelForChat(chatState.panels);
  setActivePanel(panel);
  return open(panel, request);
}

/** Keeps a chat that has no panel in the lists of workspaces: no automatic save of the layout may take it off. */
function keepInLayouts(convId: string): void {
  for (const workspace of workspaceState.WORKSPACES) {
    if (workspace.panels?.includes(convId)) workspace._hydrated = false;
  }
}

/** Ends a load that did not land. A model that was chosen for the chat which did not come goes to the one in view. */
function giveUp(panel: ChatPanel): void {
  const chose = choseDuringLoad(panel);
  unmarkLoad(panel);
  if (!chose) return;
  if (panel.convId) {
    agenteConModeloDeLaApp(panel.convId, !ownModel(panel));
    void persistConversation(panel);
  } else {
    panel._modeloAppPendiente = !ownModel(panel);
  }
}

/** Takes the chat's place in view and layout, which is saved also when the user has left the panel's workspace. */
function takePlace(panel: ChatPanel, { inBuild }: Request): void {
  if (inBuild || isBuilding()) return;
  if (isInView(panel)) activate(panel);
  outside.workspaces.persistWs();
  adoptChat(panel);
}

function land(
  panel: ChatPanel,
  request: Request,
  messages: ChatMessage[],
  savedSince: boolean,
): Landing | Promise<Landing> {
  const { id } = request.conv;
  const isAhead = panel.convId === id && (savedSince || withoutSystemNotes(panel.history).length > messages.length);
  if (canTake(panel, request) && !isAhead) {
    const { turns } = outside;
    const wasHere = panel.convId === id;
    const undo = request.inBuild || request.isUndo ? undefined : undoOfReplacing(panel, id);
    bindChat(panel, request.conv, messages);
    if (undo) pushUndo('reopen chat', undo);
    guarded(() => takePlace(panel, request));
    // Else it goes on as it was, also between two tries.
    if (!wasHere) guarded(() => (request.isMount ? turns.maybeResume : turns.resumeOpened)(panel));
    guarded(() => drainSoon(panel, id));
    return panel;
  }
  // A message or a turn came while the store was being asked, and what the panel holds must stay.
  giveUp(panel);
  if (panel.convId === id) return panel;
  if (!request.inBuild && isInView(panel)) return openElsewhere(request);
  keepInLayouts(id);
  return null;
}

async function fetchInto(panel: ChatPanel, request: Request): Promise<Landing> {
  const { id } = request.conv;
  if (!panel._cargandoConv) noteDraftAtStart(panel);
  const gen = markLoad(panel, id);
  const isCurrent = () => panel._loadGen === gen && !panel._disposed && !chatState.deletedConvs.has(id);
  const savedAt = convOf(id)?.updatedAt;
  try {
    const messages = await readStoredHistory(id);
    return isCurrent() ? await land(panel, request, messages, convOf(id)?.updatedAt !== savedAt) : undefined;
  } catch (failure) {
    keepInLayouts(id);
    if (isCurrent()) {
      giveUp(panel);
      tellFailure('load', failure);
    }
    return undefined;
  } finally {
    if (panel._cargandoGen === gen) unmarkLoad(panel);
  }
}

async function open(panel: ChatPanel, request: Request): Promise<Landing> {
  const { id } = request.conv;
  const isDeleted = chatState.deletedConvs.has(id);
  const holder = holderOf(id, panel);
  if (!isDeleted && !holder && canTake(panel, request)) return fetchInto(panel, request);

  if (panel._layoutConvId === id || panel.convId === id) cancelLoad(panel);
  if (isDeleted) return undefined;
  if (panel.convId === id) {
    takePlace(panel, request);
    return panel;
  }
  if (request.inBuild) return null;
  if (!holder) return openElsewhere(request);
  reveal(holder);
  return holder;
}

/**
 * Loads a chat into a panel. Answers the one that has it, which is another one when the chat was open already or
 * `panel` is at work. Null when a workspace's build asked for such a panel; nothing when the load failed or was
 * overtaken.
 */
export function loadConversation(panel: ChatPanel, conv: ConversationIndexEntry): Promise<Landing> {
  const isMount = isBuilding();
  // Whoever has chosen the panel for this chat claims its place before.
  const isClaimed = panel._layoutConvId === conv.id && panel._cargandoConv !== conv.id;
  return open(panel, { conv, isMount, inBuild: isMount || isClaimed, isUndo: false });
}

export function loadClosedChat(panel: ChatPanel, conv: ConversationIndexEntry): Promise<Landing> {
  return open(panel, { conv, isMount: false, inBuild: false, isUndo: true });
}
