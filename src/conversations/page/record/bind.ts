// The moment at which a panel takes a chat whose messages have arrived. Nothing here waits.
import { _sinOpenCode } from '../../../accounts/catalog/retired.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import { clearStatus, showRest } from '../../../chat/page/index.ts';
import { aplicaLinea, pendingLinesOf, quitaLineaPendiente } from '../../record/pending-lines.ts';
import { muestraBorradorConAcciones } from '../../record/repairs.ts';
import type { ChatMessage, ConversationIndexEntry } from '../../records.ts';
import { lastIsUnanswered } from '../../unanswered.ts';
import { isHalfPanel, setHalfConv } from '../grid/half-state.ts';
import { agenteConModeloDeLaApp } from '../model/own-model.ts';
import { updateModelPill } from '../model/pill.ts';
import { updatePlaceholder } from '../panel-name.ts';
import { convOf, saveConversations } from '../panels/chat-index.ts';
import { guarded } from '../panels/failures.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { endWaits, leaveChat } from './clear.ts';
import { leaveDraftBehind, takeKeptDraft } from './drafts.ts';
import { choseDuringLoad, unmarkLoad } from './load-marks.ts';
import { persistConversation, saveIfUnsaved } from './persist.ts';
import { startAtEnd } from './pin.ts';
import { drawQueue, restoreQueue } from './queue.ts';
import { renderConversation } from './window.ts';

/** Whether a chat was deleted. An index that may lack chats proves nothing. */
export function isChatGone(convId: string): boolean {
  const { deletedConvs, _convsLoaded, _convStorePartial } = chatState;
  return deletedConvs.has(convId) || (_convsLoaded && !_convStorePartial && !convOf(convId));
}

function changeChat(panel: ChatPanel, convId: string): void {
  saveIfUnsaved(panel);
  if (isHalfPanel(panel)) setHalfConv(convId);
  leaveDraftBehind(panel);
  leaveChat(panel);
  panel.convId = convId;
}

function takeModel(panel: ChatPanel, entry: ConversationIndexEntry): void {
  if (choseDuringLoad(panel)) {
    panel.model = panel._eleccionUsuario ?? null;
    entry.model = panel.model ?? undefined;
    agenteConModeloDeLaApp(entry.id, !panel.model);
    void saveConversations();
  } else {
    panel.model = _sinOpenCode(textOf(entry.model)) || null;
  }
  Object.assign(panel, { _modeloAppPendiente: undefined, _modeloDeTarjeta: null, _modeloPropio: undefined });
}

/** Mends what older versions left; true when that has to be saved. */
function repair(messages: ChatMessage[], convId: string): boolean {
  const { turns, cards } = outside;
  // Whatever went on then does so no longer. The chat's next turn tells of a plan that does.
  for (const message of messages) delete message.runTask;
  const shown = guarded(() => muestraBorradorConAcciones(messages));
  const delivered = guarded(() => turns.respuestaDeTarjetaEnChat(messages));
  guarded(() => cards.religaLineasDelVigilante(messages));
  const requeued = guarded(() => turns.devuelveLoteViejo(messages, convId));
  return Boolean(shown || delivered || requeued);
}

function applyPendingLines(panel: ChatPanel, convId: string): void {
  const { storage, clock } = outside;
  const applied: string[] = [];
  for (const line of pendingLinesOf(storage, convId)) {
    if (aplicaLinea(panel.history, line.rk, line)) applied.push(line.rk);
    else quitaLineaPendiente(storage, convId, line.rk);
  }
  if (applied.length === 0) return;
  clock.after(0, async () => {
    if (panel.convId !== convId) return;
    const answer = await attemptAsync(() => persistConversation(panel));
    if (answer?.ok) for (const rk of applied) quitaLineaPendiente(storage, convId, rk);
  });
}

/** Draws the history and, below it, the queue, and shows their end. */
export function showChat(panel: ChatPanel): void {
  clearStatus(panel);
  renderConversation(panel, panel.history);
  drawQueue(panel);
  showRest(panel);
  updateModelPill(panel);
  updatePlaceholder(panel);
  startAtEnd(panel);
}

export function bindChat(panel: ChatPanel, conv: ConversationIndexEntry, messages: ChatMessage[]): void {
  const { id } = conv;
  if (panel.convId !== id) changeChat(panel, id);
  takeModel(panel, convOf(id) ?? conv);
  unmarkLoad(panel);
  const repaired = repair(messages, id);
  // One that is loaded anew goes on waiting for its limit.
  if (!lastIsUnanswered(messages)) endWaits(panel);
  panel.history = [...messages];
  guarded(() => applyPendingLines(panel, id));
  guarded(() => restoreQueue(panel, id));
  guarded(() => takeKeptDraft(panel));
  guarded(() => showChat(panel));
  if (repaired) void persistConversation(panel);
  guarded(() => outside.board.kbCuraTarjetasPendientes());
}
