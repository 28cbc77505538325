// The undo of a close, and of opening a chat over another.
import type { ModelId } from '../../../accounts/records.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { noHydration } from '../../live/chat.ts';
import { renew } from '../../live/fresh.ts';
import type { Draft } from '../../record/draft.ts';
import { withoutSystemNotes } from '../../record/sent.ts';
import type { ChatMessage } from '../../records.ts';
import { refuse } from '../actions/notices.ts';
import { createPanel } from '../grid/create-panel.ts';
import { relayout } from '../grid/layout.ts';
import { scrollAllToBottom } from '../grid/scrolling.ts';
import { ownModel } from '../model/own-model.ts';
import { convOf } from '../panels/chat-index.ts';
import { guarded, tellFailure } from '../panels/failures.ts';
import { chatIdOf } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { panelWorkspace } from '../panels/panel-workspace.ts';
import { chatState } from '../panels/state.ts';
import { workspaceState } from '../panels/workspaces.ts';
import { showChat } from './bind.ts';
import { leaveChat } from './clear.ts';
import { draftOf, restoreDraft, takeKeptDraft } from './drafts.ts';
import { activate, canGiveBack, holderOf, isInView, reveal } from './holders.ts';
import { loadClosedChat } from './load.ts';
import { persistConversation, saveIfUnsaved } from './persist.ts';
import { restoreQueue } from './queue.ts';
import { holdReadsUntil, readStoredHistory } from './stored-history.ts';

const HOME_IS_GONE = 'El espacio de trabajo de ese chat ya no existe. Puedes abrir el chat desde el historial.';

export interface CloseSnapshot {
  convId: string | null;
  /** Whether the panel had loaded the chat. Else `history` is not the chat's. */
  wasBound: boolean;
  history: ChatMessage[];
  /** The chat's `updatedAt`: once that has moved, the store knows more than `history`. */
  savedAt: number | undefined;
  folder: string | null | undefined;
  title: string | null;
  model: ModelId | null;
  /** The draft of a panel without a chat; any other waits for its chat. */
  draft?: Draft;
  wsId: string | null;
  index: number;
}

/** The snapshots of panels that are still reading their chats back, and whose histories are as old as these. */
const reopenedFrom = new WeakMap<ChatPanel, CloseSnapshot>();

const copyOf = (history: ChatMessage[]) => history.map((message) => ({ ...message }));

/** Where a panel and its chat stand. That is enough for a chat that the store has: it comes back by a load. */
const placeOf = (panel: ChatPanel): CloseSnapshot => ({
  convId: chatIdOf(panel),
  wasBound: false,
  history: [],
  savedAt: undefined,
  folder: convOf(chatIdOf(panel))?.folder,
  title: null,
  model: null,
  wsId: panelWorkspace(panel)?.id ?? null,
  index: chatState.panels.indexOf(panel),
});

export function snapshotOf(panel: ChatPanel): CloseSnapshot {
  return {
    ...placeOf(panel),
    wasBound: Boolean(panel.convId),
    history: copyOf(panel.history),
    savedAt: panel._hydrating ? reopenedFrom.get(panel)?.savedAt : convOf(panel.convId)?.updatedAt,
    title: panel._pendingTitle ?? null,
    model: ownModel(panel),
    draft: chatIdOf(panel) ? undefined : draftOf(panel),
  };
}

/**
 * Opens the workspace of a closed chat: in any other, the next save would move the chat, and its agent, to another
 * folder. False without one.
 */
function returnHome({ convId, wsId, folder }: CloseSnapshot): boolean {
  const { WORKSPACES, activeWsId } = workspaceState;
  const folderNow = convOf(convId)?.folder;
  const movedTo = folderNow !== folder && folderNow;
  const home =
    WORKSPACES.find(({ panels }) => convId && panels?.includes(convId)) ??
    WORKSPACES.find((workspace) => workspace.folder === movedTo) ??
    WORKSPACES.find(({ id }) => id === wsId) ??
    WORKSPACES.find((workspace) => folderNow && workspace.folder === folderNow);
  if (home && home.id !== activeWsId) outside.workspaces.openWorkspace(home.id);
  return Boolean(home) || !folderNow;
}

function takeStoredHistory(panel: ChatPanel, snapshot: CloseSnapshot, stored: ChatMessage[] | undefined): void {
  const added = panel.history.slice(snapshot.history.length);
  const savedSince = convOf(snapshot.convId)?.updatedAt !== snapshot.savedAt;
  if (stored) {
    const missedASave = !savedSince && stored.length < withoutSystemNotes(snapshot.history).length;
    if (missedASave) panel._persistPending = true;
    else if (stored.length > 0) panel.history = [...stored, ...added];
  } else if (savedSince) {
    // Saving the snapshot would cut the stored chat short. What was written since goes on as a chat of its own.
    leaveChat(panel);
    panel.history = added;
    tellFailure('load', snapshot.convId);
  }
}

function openGate(panel: ChatPanel): void {
  const { _persistPending, _runAfterHydrate } = panel;
  renew(panel, noHydration());
  if (_persistPending) void persistConversation(panel);
  if (!_runAfterHydrate) {
    if (panel.convId && !panel._disposed) guarded(() => outside.turns.resumeOpened(panel));
    return;
  }
  queueMicrotask(() => {
    if (panel.busy || panel._disposed || outside.turns.isUserStopped(panel)) return;
    outside.turns.start(panel, _runAfterHydrate);
  });
}

/**
 * Reads the chat of a reopened panel, also of one that was closed again meanwhile, which may still owe the chat a save.
 */
async function hydrate(panel: ChatPanel, snapshot: CloseSnapshot, convId: string): Promise<void> {
  const stored = await attemptAsync(() => readStoredHistory(convId));
  reopenedFrom.delete(panel);
  if (panel.convId !== convId) return;
  takeStoredHistory(panel, snapshot, stored);
  guarded(() => {
    if (panel._disposed) return;
    if (panel.convId) restoreQueue(panel, convId);
    showChat(panel);
  });
  openGate(panel);
}

function bindAtOnce(panel: ChatPanel, snapshot: CloseSnapshot): void {
  const { convId, history, title, model } = snapshot;
  Object.assign(panel, { convId, history: copyOf(history), _pendingTitle: title, model });
  if (convId) {
    panel._hydrating = true;
    reopenedFrom.set(panel, snapshot);
    holdReadsUntil(convId, hydrate(panel, snapshot, convId));
    // Already now, or a message that is queued during the read would take the place of the stored ones.
    guarded(() => restoreQueue(panel, convId));
    takeKeptDraft(panel);
  }
  showChat(panel);
}

function reopenAtItsPlace(snapshot: CloseSnapshot): ChatPanel {
  const { panels } = chatState;
  const panel = createPanel();
  const entry = convOf(snapshot.convId);
  if (snapshot.wasBound || !snapshot.convId) bindAtOnce(panel, snapshot);
  else if (entry) void loadClosedChat(panel, entry);
  panels.splice(panels.indexOf(panel), 1);
  panels.splice(snapshot.index, 0, panel);
  relayout();
  activate(panel);
  outside.workspaces.persistWs();
  scrollAllToBottom();
  return panel;
}

/** Brings back a panel that was closed. `replaceable`: a panel in which the chat may take the place of another. */
export function reopenPanel(snapshot: CloseSnapshot, replaceable?: ChatPanel): void {
  const { convId } = snapshot;
  if (convId && chatState.deletedConvs.has(convId)) return;
  const findHolder = () => (convId ? holderOf(convId) : undefined);
  if (!findHolder() && !returnHome(snapshot) && convId) {
    refuse(HOME_IS_GONE);
    return;
  }
  // Opening that workspace may have mounted the chat.
  const holder = findHolder();
  const entry = convOf(convId);
  if (holder) reveal(holder);
  else if (entry && replaceable && isInView(replaceable) && canGiveBack(replaceable)) {
    void loadClosedChat(replaceable, entry);
    return;
  }
  const panel = holder ?? reopenAtItsPlace(snapshot);
  if (snapshot.draft) restoreDraft(panel, snapshot.draft);
}

/**
 * Answers how to undo that the chat `nextId` takes the panel, before it does. Nothing when no chat has to make room.
 */
export function undoOfReplacing(panel: ChatPanel, nextId: string): (() => void) | undefined {
  saveIfUnsaved(panel);
  if (panel.convId === nextId || !convOf(panel.convId)) return undefined;
  const snapshot = placeOf(panel);
  const openedAt = convOf(nextId)?.updatedAt;
  return () => {
    // Its undo may still be loading it when the next one comes.
    const inPanel = panel._layoutConvId || panel.convId;
    // A chat in which the user has gone on since keeps its panel.
    const isUntouched = inPanel === nextId && convOf(nextId)?.updatedAt === openedAt;
    reopenPanel(snapshot, isUntouched ? panel : undefined);
  };
}
