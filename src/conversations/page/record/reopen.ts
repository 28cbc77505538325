// The undo of a close. It never starts a turn by itself: the one that was cut may already have acted.
import type { ModelId } from '../../../accounts/records.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { openWorkspace, persistWs, workspaceState } from '../../../workspaces/page/index.ts';
import { withoutSystemNotes } from '../../record/sent.ts';
import type { ChatMessage } from '../../records.ts';
import { refuse } from '../actions/notices.ts';
import { convOf } from '../chat-index.ts';
import { createPanel, relayout, scrollAllToBottom } from '../grid/index.ts';
import { chatIdOf } from '../live-panels.ts';
import { ownModel } from '../model/index.ts';
import { outside } from '../outside.ts';
import type { ChatPanel } from '../panel.ts';
import { chatState } from '../state.ts';
import { showChat } from './bind.ts';
import { leaveChat } from './clear.ts';
import { type Draft, draftOf, keepDraftFor, restoreDraft, takeKeptDraft } from './drafts.ts';
import { guarded, tellFailure } from './failures.ts';
import { activate, holderOf, reveal } from './holders.ts';
import { loadClosedChat } from './load.ts';
import { persistConversation } from './persist.ts';
import { restoreQueue } from './queue.ts';
import { holdReadsUntil, readStoredHistory } from './stored-history.ts';

const HOME_IS_GONE =
  'El espacio de trabajo de ese chat ya no existe. El chat volverá a su historial si creas un espacio en su carpeta.';

export interface CloseSnapshot {
  convId: string | null;
  /** False when the panel was still loading the chat, so that `history` is not the chat's. */
  wasBound: boolean;
  history: ChatMessage[];
  /** The chat's `updatedAt`: once that has moved, the store knows more than `history`. */
  savedAt: number | undefined;
  folder: string | null | undefined;
  title: string | null;
  model: ModelId | null;
  draft: Draft;
  wsId: string | null;
  index: number;
}

/** A panel that is still reading its chat back holds a history as old as the snapshot that it came from. */
const reopenedFrom = new WeakMap<ChatPanel, CloseSnapshot>();

const copyOf = (history: ChatMessage[]) => history.map((message) => ({ ...message }));

export function snapshotOf(panel: ChatPanel): CloseSnapshot {
  return {
    convId: chatIdOf(panel),
    wasBound: Boolean(panel.convId),
    history: copyOf(panel.history),
    savedAt: panel._hydrating ? reopenedFrom.get(panel)?.savedAt : convOf(panel.convId)?.updatedAt,
    folder: convOf(chatIdOf(panel))?.folder,
    title: panel._pendingTitle ?? null,
    model: ownModel(panel),
    draft: draftOf(panel),
    wsId: workspaceState.activeWsId,
    index: chatState.panels.indexOf(panel),
  };
}

/** In any other workspace the next save would move the chat, and its agent, to another folder. False without one. */
function returnHome({ convId, wsId, folder }: CloseSnapshot): boolean {
  const { WORKSPACES, activeWsId } = workspaceState;
  const folderNow = convOf(convId)?.folder;
  const movedTo = folderNow !== folder && folderNow;
  const home =
    WORKSPACES.find(({ panels }) => convId && panels?.includes(convId)) ??
    WORKSPACES.find((workspace) => workspace.folder === movedTo) ??
    WORKSPACES.find(({ id }) => id === wsId) ??
    WORKSPACES.find((workspace) => folderNow && workspace.folder === folderNow);
  if (home && home.id !== activeWsId) openWorkspace(home.id);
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
  Object.assign(panel, { _hydrating: false, _persistPending: false, _runAfterHydrate: false });
  if (_persistPending) void persistConversation(panel);
  if (!_runAfterHydrate) return;
  queueMicrotask(() => {
    if (panel.busy || panel._disposed || outside.turns.isUserStopped(panel)) return;
    outside.turns.start(panel, { automatic: false });
  });
}

/** Also for a panel that was closed again meanwhile, which may still owe the chat a save. */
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
    takeKeptDraft(panel, convId);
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
  persistWs();
  scrollAllToBottom();
  return panel;
}

export function reopenPanel(snapshot: CloseSnapshot): void {
  const { convId } = snapshot;
  if (convId && chatState.deletedConvs.has(convId)) return;
  const findHolder = () => (convId ? holderOf(convId) : undefined);
  if (!findHolder() && !returnHome(snapshot) && convId) {
    keepDraftFor(convId, snapshot.draft);
    refuse(HOME_IS_GONE);
    return;
  }
  // Opening that workspace may have mounted the chat.
  const holder = findHolder();
  if (holder) reveal(holder);
  restoreDraft(holder ?? reopenAtItsPlace(snapshot), snapshot.draft);
}
