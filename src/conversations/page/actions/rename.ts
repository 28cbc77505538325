import { attempt } from '../../../base/answer.ts';
import { create, editName, t } from '../../../ui/page/index.ts';
import { titleOf } from '../../actions/listing.ts';
import { updatePlaceholder } from '../panel-name.ts';
import { convOf, saveConversations } from '../panels/chat-index.ts';
import { allLivePanels, chatIdOf } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { buildHistory } from './history-rows.ts';
import { confirmSaved } from './notices.ts';

const NOT_SAVED = '⚠ No he podido guardar el nuevo nombre del chat';

function syncKbAgentTitle(convId: string | null, title: string): void {
  if (!convId) return;
  const { board } = outside;
  const behind = board.cards().filter((card) => card.agentConvId === convId && card.agentTitle !== title);
  if (behind.length === 0) return;
  for (const card of behind) card.agentTitle = title;
  board.save();
  board.repaint();
}

const panelsOf = (convId: string) => allLivePanels().filter((panel) => panel.convId === convId);

/** Forgets the name that a chat was to get at its next save: it would be a stale one. */
function clearPendingTitleFor(convId: string): void {
  for (const panel of panelsOf(convId)) panel._pendingTitle = null;
}

/** Gives a chat another title. Does nothing for one that left the index. */
export function renameChat(convId: string, title: string): void {
  if (!convOf(convId)) return;
  followTitle(convId, title);
  outside.share.shareRenamePush(convId);
}

/** Does the same for a title that somebody else gave the chat, who shares it. */
export function followTitle(convId: string, title: string): void {
  const chat = convOf(convId);
  if (!chat) return;
  Object.assign(chat, { title, titleCustom: true });
  void confirmSaved(saveConversations(), NOT_SAVED);
  attempt(() => syncKbAgentTitle(convId, title));
  clearPendingTitleFor(convId);
  for (const panel of panelsOf(convId)) updatePlaceholder(panel);
  buildHistory();
  outside.managerView.scheduleRenderZuvBoard();
}

export function renamePanel(panel: ChatPanel): void {
  if (panel.el.querySelector('.panel-rename')) return;
  const idAtStart = chatIdOf(panel);
  const chat = convOf(idAtStart);
  const cover = create('div', { className: 'panel-rename' });
  // The cover is gone before a press on it becomes a click, so no click would put the cursor back.
  cover.addEventListener('mousedown', (event) => {
    if (event.target !== cover) return;
    event.preventDefault();
    panel.input.focus();
  });
  panel.el.append(cover);
  const value = (chat && titleOf(chat)) || panel._pendingTitle || '';
  editName(cover, { className: 'panel-rename-in', value, placeholder: t('newChat') }, (title, byKey) => {
    cover.remove();
    if (byKey) panel.input.focus();
    if (!title) return;
    // A new chat may have had its first save while the user typed.
    const convId = idAtStart ?? panel.convId;
    if (convId) return renameChat(convId, title);
    panel._pendingTitle = title;
    updatePlaceholder(panel);
  });
}
