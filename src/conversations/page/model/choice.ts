// The user's choice of a model for one agent.
import { appModel, openLoopModelChooser } from '../../../accounts/page/index.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { showToast } from '../../../ui/page/index.ts';
import { renew } from '../../live/fresh.ts';
import { noTokenWait } from '../../live/turn.ts';
import { lastIsUnanswered } from '../../unanswered.ts';
import { hostOf } from '../panels/hosts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { endBorrow, modeloDeTarjetasDelTurno } from './card-model.ts';
import { recordPendingChoice } from './own-model.ts';

const FROM_NEXT_TURN = 'Se aplicará en el siguiente turno (el actual mantiene su modelo)';
const ALREADY_ACTED = 'El intento anterior ya ejecutó acciones reales — pulsa ▶ para continuar';
const TOAST_MS = 3500;

export function openModelChooser(panel: ChatPanel, x: number, y: number): void {
  openLoopModelChooser(x, y, panel.model, (id) => setPanelModel(panel, id));
}

/** Gives the agent the model that the user has chosen; null is the application's. */
export function setPanelModel(panel: ChatPanel, id: ModelId | null): void {
  const model = id || null;
  const changes = (model ?? appModel()) !== (panel.model || appModel());
  const cardModel = panel._modeloDeTarjeta || modeloDeTarjetasDelTurno(panel);
  // Then the choice is meant for the chat that is coming, and its load stores it.
  const loading = Boolean(panel._cargandoConv) && panel._cargandoGen === panel._loadGen;

  panel._eleccionN = (panel._eleccionN ?? 0) + 1;
  panel._eleccionUsuario = model;
  if (!loading) {
    panel._modeloAppPendiente = model === null;
    recordPendingChoice(panel);
  }
  if (cardModel && cardModel !== model) panel._modelosVetados = new Set(panel._modelosVetados).add(cardModel);
  endBorrow(panel, model);

  if (panel.busy) showToast(FROM_NEXT_TURN, TOAST_MS);
  else if (changes && !loading && !panel._disposed && !panel._finalizing) resumeOnNewModel(panel);

  if (!loading) hostOf(panel).saveModel();
}

function resumeOnNewModel(panel: ChatPanel): void {
  const { turns } = outside;
  if (turns.isUserStopped(panel)) return;
  if (lastIsUnanswered(hostOf(panel).history())) {
    renew(panel, noTokenWait());
    turns.start(panel, { automatic: true });
    return;
  }
  const resumable = turns.resumableAfterError(panel);
  if (resumable === 'unsafe') showToast(hostOf(panel).word(ALREADY_ACTED), TOAST_MS);
  if (typeof resumable !== 'number') return;
  renew(panel, noTokenWait());
  turns.continueAfterError(panel);
}
