// A card may name a model: the agent borrows it while a turn works that card, and never stores it.
import { _sinOpenCode } from '../../../accounts/catalog/retired.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import { setPanelBusy } from '../../../chat/page/index.ts';
import { esSoloSigue } from '../../../outcome/tasks/kinds.ts';
import type { ChatMessage } from '../../records.ts';
import { esperaPropia, lastIsUnanswered } from '../../unanswered.ts';
import { hostOf } from '../panels/hosts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { agenteConModeloDeLaApp, ownModel, recordPendingChoice } from './own-model.ts';
import { updateModelPill } from './pill.ts';

/** The cards of a nudge or of a continuation. */
const listedCards = ({ _paraTarjetas, _sigueTarjetas }: ChatMessage) =>
  [_paraTarjetas, _sigueTarjetas].find((ids) => Array.isArray(ids) && ids.length > 0);

const opensTurn = (message: ChatMessage) =>
  message.role === 'user' && !message._system && !message._shared && (!message._hidden || listedCards(message));

const continuesWork = (message: ChatMessage) =>
  message._waitReplyApplied || message._respondeA?.length || message._duenos?.length || esSoloSigue(message);

/** The cards that have a say in the turn's model; they must all name the same one. */
function decidingCards(panel: ChatPanel): string[] {
  const ofTurn = [...(panel._turnTaskCards?.keys() ?? [])];
  if (ofTurn.length === 0) return [];
  const opening = hostOf(panel).history().findLast(opensTurn);
  if (!opening) return ofTurn;
  const named = listedCards(opening) ?? outside.tasks.taskCardIds([opening], true, true);
  if (named.length > 0) return named.filter((id) => ofTurn.includes(id)).slice(0, 1);
  return continuesWork(opening) ? ofTurn : [];
}

/**
 * The model that the turn's cards name, if the agent may borrow it. Any choice of the user beats a card, also that of
 * the application's model.
 */
export function modeloDeTarjetasDelTurno(panel: ChatPanel): ModelId | null {
  const borrowable = () => {
    if (ownModel(panel) || panel._modeloAppPendiente || agenteConModeloDeLaApp(panel.convId)) return null;
    const cards = outside.board.cards();
    const modelOf = (cardId: string) => _sinOpenCode(textOf(cards.find(({ id }) => id === cardId)?.model));
    const [model, ...others] = new Set(decidingCards(panel).map(modelOf));
    return others.length === 0 && model && !panel._modelosVetados?.has(model) ? model : null;
  };
  return attempt(borrowable) ?? null;
}

/** Puts the agent on `model` as its own, and forgets what it had borrowed. */
export function endBorrow(panel: ChatPanel, model = ownModel(panel)): void {
  panel.model = model;
  panel._modeloDeTarjeta = null;
  panel._modeloPropio = undefined;
  updateModelPill(panel);
}

/** Puts the agent on the model of its turn's cards, at the start of every turn, just before its model is fixed. */
export function aplicaModeloDeTarjeta(panel: ChatPanel): void {
  recordPendingChoice(panel);
  const model = modeloDeTarjetasDelTurno(panel);
  if (model) {
    panel._modeloPropio = ownModel(panel);
    panel._modeloDeTarjeta = model;
    panel.model = model;
    updateModelPill(panel);
  } else if (panel._modeloDeTarjeta) {
    endBorrow(panel);
  }
}

/** Gives the card's model back once the agent rests; answers whether it did. */
export function sueltaModeloDeTarjeta(panel: ChatPanel): boolean {
  if (!panel._modeloDeTarjeta || panel.busy || panel._finalizing) return false;
  // A wait resumes the same turn. It is marked only after `busy` drops, so an unanswered message counts as one too.
  const willResume = esperaPropia(panel) || lastIsUnanswered(hostOf(panel).history());
  if (willResume && !outside.turns.isUserStopped(panel)) return false;
  endBorrow(panel);
  return true;
}

/** Has a panel show whether a turn runs, and gives the card's model back when none does. */
export function setBusy(panel: ChatPanel, busy: boolean): void {
  setPanelBusy(panel, busy);
  if (!busy) sueltaModeloDeTarjeta(panel);
}

/** Brings a panel's model up to date, in the watchdog's round. */
export function apuntaModelosDelPanel(panel: ChatPanel): void {
  sueltaModeloDeTarjeta(panel);
  recordPendingChoice(panel);
}
