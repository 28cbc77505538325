/*
 * Handles the two actions on a card that reach beyond it: starting its work and opening its
 * agent's chat. Both look up card, chat and workspace at the moment of the click, since what was
 * drawn may be out of date.
 */
import { CONVLASTRK, cambiaLineaHecha, setConvConfirmed } from '../../../chat/page/index.ts';
import { convOf, openConvFromSearch } from '../../../conversations/page/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import { muestraEnPanel } from '../../../workspaces/page/index.ts';
import { kbRealBoardOf } from '../../live/general.ts';
import { kbEnHechos } from '../../live/parking.ts';
import { outside, session } from '../outside.ts';
import { isPlayOffered } from './face.ts';
import { workspaceOfChat } from './real-workspace.ts';

const NO_CHAT = 'Ese chat ya no existe.';
const NO_WORKSPACE = 'No encuentro el espacio de trabajo de ese agente.';

/** Starts the card, unless it was completed, started or deleted since ▶ was drawn. */
export function playCard(cardId: string): void {
  const board = kbRealBoardOf(session.live.KB, cardId);
  const card = board?.cards[cardId];
  if (card && isPlayOffered(card, kbEnHechos(board, card))) outside.cards.kbRunCards([card], { unpark: true });
}

/** Marks the agent's newest line as reviewed: whoever goes to see the agent has seen it. */
function confirmNewestLine(convId: string): void {
  const summary = convOf(convId)?.lastSummary;
  // Without a recorded key, one is built as chat id, bar and summary, the same form in which
  // `pillStateOf` asks whether a line is reviewed.
  const key = CONVLASTRK.get(convId) ?? (summary && `${convId}|${summary}`);
  setConvConfirmed(convId, true);
  if (key) cambiaLineaHecha(key, true, true);
}

export function openAgent(pill: HTMLElement): void {
  const convId = pill.dataset.conv;
  if (!convId) return;
  // The state is read from the pill's class, thus as the user saw it, and confirmed even if the
  // chat cannot be opened afterwards.
  if (pill.classList.contains('st-pending')) confirmNewestLine(convId);
  const chat = convOf(convId);
  const home = chat && workspaceOfChat(chat);
  if (!chat || !home) {
    showToast(chat ? NO_WORKSPACE : NO_CHAT);
    return;
  }
  muestraEnPanel(home.id);
  void openConvFromSearch({ id: convId, folder: home.folder ?? chat.folder, wsId: home.id });
}
