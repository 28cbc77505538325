// Asks the user before chats are closed, deleted, copied or merged. Agents, loads and the menu bar go on while the
// question is open, so a yes applies to the chats that it was asked about, whatever their panels show by then.
import { attemptAsync } from '../../../base/answer.ts';
import { askConfirm, type Subject, type TextKey, t } from '../../../ui/page/index.ts';
import { livesIn, titleOf } from '../../actions/listing.ts';
import type { ConversationIndexEntry } from '../../records.ts';
import { lastIsUnanswered } from '../../unanswered.ts';
import { convOf } from '../panels/chat-index.ts';
import { chatIdOf, holdsChat } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { isWorkspaceOpen } from '../panels/views.ts';
import { activeWs } from '../panels/workspaces.ts';
import { closePanel } from '../record/close.ts';
import { duplicateChat, mergeChats } from '../record/copies.ts';
import { deleteChat, deleteChats } from '../record/delete.ts';
import { refuse } from './notices.ts';
import { convIdsOpenInAnyWorkspace, convsInHistoryScope } from './scope.ts';

const nameOf = (chat?: ConversationIndexEntry, otherwise?: string | null) =>
  (chat && titleOf(chat).trim()) || otherwise?.trim() || t('newChat');

const subjectOfPanels = (panels: ChatPanel[]): Subject => ({
  names: panels.map((panel) => nameOf(convOf(chatIdOf(panel)), panel._pendingTitle)),
  marks: panels.map(({ el }) => el),
});

const subjectOfChats = (chats: ConversationIndexEntry[]): Subject => ({
  names: chats.map((chat) => nameOf(chat)),
  marks: chatState.panels.filter((panel) => chats.some(({ id }) => holdsChat(panel, id))).map(({ el }) => el),
});

const NOT_THERE = 'Ese chat aún se está cargando o ya no está a la vista: no se ha hecho nada.';
const WHAT_STAYS =
  'En las carpetas .zuv se quedan sus archivos adjuntos y lo que los agentes han guardado de su trabajo.';
const SPARED = 'Los chats que no son de ningún espacio de trabajo siguen en el historial: elimínalos uno a uno.';

const agrees = async (question: TextKey, subject?: Subject) =>
  (await askConfirm({ ...subject, text: t(question) })) === 'yes';

/** Asks before chats are deleted. Those that the user shares are withdrawn for the others first, unless he keeps them. */
async function agreesToDelete(question: TextKey, subject: Subject, convIds: string[]): Promise<boolean> {
  const withdrawal = outside.share.offerWithdrawal(convIds);
  const text = `${t(question)} ${WHAT_STAYS}`;
  if ((await askConfirm({ ...subject, text, forGood: true, choice: withdrawal?.tick })) !== 'yes') return false;
  return !withdrawal || withdrawal.carryOut();
}

/** Answers a check to run after the question: whether the panel is still in view with the same chat. */
function watchChat(panel: ChatPanel): () => boolean {
  const convId = chatIdOf(panel);
  const { history } = panel;
  const isSame = () => (convId ? panel.convId === convId : panel.history === history && !panel._layoutConvId);
  return () => chatState.panels.includes(panel) && isSame();
}

/** What a close ends or leaves waiting. */
function costOfClosing(panel: ChatPanel): TextKey[] {
  const { busy, history, queue, _waitingTokens } = panel;
  const isAtTask = busy || (lastIsUnanswered(history) && !outside.turns.isUserStopped(panel));
  // A message stays in the queue until the disk has it, though it was sent.
  const keepsQueue: TextKey[] = queue.some(({ msg }) => !history.includes(msg)) ? ['closeKeepsQueue'] : [];
  if (_waitingTokens) return ['closeWaits', ...keepsQueue];
  return isAtTask ? ['closeStops', ...keepsQueue] : keepsQueue;
}

/** Whether a panel may close. Its key deletes a word elsewhere, so an agent with work is not ended without a question. */
async function mayClose(panel: ChatPanel): Promise<boolean> {
  const cost = costOfClosing(panel);
  if (cost.length === 0) return true;
  const isThere = watchChat(panel);
  const text = ['confirmText' as const, ...cost].map(t).join(' ');
  if ((await askConfirm({ ...subjectOfPanels([panel]), text, yes: t('closeChat') })) !== 'yes') return false;
  if (!isThere()) refuse(NOT_THERE);
  return isThere();
}

/** Closes a panel. Closing the last one means quitting, which is asked about. */
export async function requestClose(panel: ChatPanel): Promise<void> {
  if (chatState.panels.length > 1 && !(await mayClose(panel))) return;
  if (chatState.panels.length > 1) closePanel(panel);
  else if (await agrees('confirmQuit')) await attemptAsync(() => outside.api.quit());
}

export async function requestDelete(panel: ChatPanel): Promise<void> {
  const convId = chatIdOf(panel);
  const isThere = watchChat(panel);
  if (!(await agreesToDelete('confirmDelete', subjectOfPanels([panel]), convId ? [convId] : []))) return;
  if (isThere()) deleteChat(panel);
  else if (convId) deleteChats(new Set([convId]), 'close');
  else refuse(NOT_THERE);
}

export async function requestDuplicate(panel: ChatPanel): Promise<void> {
  const isThere = watchChat(panel);
  if (!(await agrees('confirmDuplicate', subjectOfPanels([panel])))) return;
  if (isThere()) duplicateChat(panel);
  else refuse(NOT_THERE);
}

export async function requestMerge(panels: ChatPanel[]): Promise<void> {
  const watches = panels.map(watchChat);
  if (panels.length < 2 || !(await agrees('confirmMerge', subjectOfPanels(panels)))) return;
  if (watches.every((isThere) => isThere())) mergeChats(panels);
  else refuse(NOT_THERE);
}

export async function requestDeleteConv(convId: string): Promise<void> {
  const chat = convOf(convId);
  if (chat && (await agreesToDelete('confirmDelete', subjectOfChats([chat]), [convId])) && convOf(convId)) {
    deleteChats(new Set([convId]), 'close');
  }
}

/**
 * Deletes all chats that the history list is about. Outside the workspaces every chat is listed, but only those that
 * are open somewhere are deleted. A workspace's history lists the chats of no workspace too, but they are not its own
 * to lose.
 */
export async function requestDeleteAll(): Promise<void> {
  const inWorkspace = isWorkspaceOpen();
  const open = convIdsOpenInAnyWorkspace();
  const folder = activeWs()?.folder;
  const listed = convsInHistoryScope();
  const meant = listed.filter((chat) => (inWorkspace ? livesIn(chat, folder) : open.has(chat.id)));
  const sparesSome = inWorkspace && meant.length < listed.length;
  if (meant.length > 0 || !sparesSome) {
    const convIds = meant.map(({ id }) => id);
    if (!(await agreesToDelete('confirmDeleteAll', subjectOfChats(meant), convIds))) return;
    deleteChats(new Set(convIds), 'clear');
  }
  if (sparesSome) refuse(SPARED);
}
