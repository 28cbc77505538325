import { firstText } from '../../../base/json.ts';
import { CONVCONFIRM, carryDoneLines, isReviewed, setConvConfirmed, setReviewed } from '../../../chat/page/index.ts';
import { showToast, t } from '../../../ui/page/index.ts';
import { lightConv } from '../../index-entry.ts';
import { duplicateHistory, duplicateTitle, mergedHistory, mergedTitle, withoutOpenLine } from '../../record/copies.ts';
import { lastIsUnanswered } from '../../unanswered.ts';
import { waits } from '../../waits.ts';
import { createPanel } from '../grid/create-panel.ts';
import { clearSelection } from '../grid/selection.ts';
import { agenteConModeloDeLaApp, ownModel, recordPendingChoice } from '../model/own-model.ts';
import { convOf, saveConversations } from '../panels/chat-index.ts';
import { guarded } from '../panels/failures.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { showChat } from './bind.ts';
import { persistConversation } from './persist.ts';

const STILL_LOADING = 'Ese chat aún se está abriendo — prueba de nuevo en un momento.';

/** Refuses to copy chats that are still loading: the copy would lack their messages, and nobody would notice. */
function refusedAsLoading(sources: ChatPanel[]): boolean {
  const loading = sources.some(({ convId, _layoutConvId, _hydrating }) => _hydrating || (_layoutConvId && !convId));
  if (loading) showToast(STILL_LOADING, waits.refusalNotice);
  return loading;
}

const toCopy = ({ convId, history }: ChatPanel) =>
  withoutOpenLine(history, (key) => CONVCONFIRM.get(convId ?? '') ?? isReviewed(key));

function takeAfter(copy: ChatPanel, { convId: sourceId }: ChatPanel): void {
  const entry = convOf(copy.convId);
  if (!entry) return;
  const source = convOf(sourceId);
  const otherTitles = chatState.conversations.filter((other) => other !== entry).map(({ title }) => title);
  entry.title = duplicateTitle(firstText(source?.title, entry.title, t('newChat')), otherTitles);
  entry.titleCustom = true;
  void saveConversations();
  if (sourceId)
    guarded(() => carryDoneLines(copy.history, { id: sourceId, lastSummary: source?.lastSummary }, entry.id));
  void persistConversation(copy);
}

/** Accepts the done lines of a copy: what is left of them waits for nobody. */
function acceptLines({ convId, history }: ChatPanel): void {
  const entry = convOf(convId);
  if (!entry) return;
  // Where the newest answer has none, the next start takes an older line for the newest.
  const { lastSummary } = lightConv({ id: entry.id, messages: history });
  if (entry.lastSummary) setConvConfirmed(entry.id, true);
  else if (lastSummary) setReviewed([`${entry.id}|${lastSummary}`], true);
}

export function duplicateChat(source: ChatPanel): void {
  if (refusedAsLoading([source])) return;
  const copy = Object.assign(createPanel(), {
    history: duplicateHistory(toCopy(source)),
    model: ownModel(source),
    _modeloAppPendiente: source._modeloAppPendiente || agenteConModeloDeLaApp(source.convId) || undefined,
  });
  void persistConversation(copy);
  recordPendingChoice(copy);
  takeAfter(copy, source);
  acceptLines(copy);
  showChat(copy);
  outside.workspaces.persistWs();
}

/** Merges chats into a new one; the sources stay open and as they are. */
export function mergeChats(sources: ChatPanel[]): void {
  if (sources.length < 2 || refusedAsLoading(sources)) return;
  const title = mergedTitle(sources.map(({ convId }) => firstText(convOf(convId)?.title, t('newChat'))));
  const history = mergedHistory(sources.map(toCopy));
  clearSelection();
  // A task at its end is still its agent's, also after a restart.
  const _userStopped = lastIsUnanswered(history) ? 1 : 0;
  const merged = Object.assign(createPanel(), { history, _pendingTitle: title, _userStopped });
  void persistConversation(merged);
  acceptLines(merged);
  showChat(merged);
  outside.workspaces.persistWs();
}
