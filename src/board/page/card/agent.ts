// A card's agent, as its pill and the manager's overview tell of it.
import { CONVCONFIRM, isReviewed } from '../../../chat/page/index.ts';
import { allLivePanels, convOf } from '../../../conversations/page/index.ts';
import type { Asked, ConversationIndexEntry } from '../../../conversations/records.ts';
import { allCards } from '../../live/general.ts';
import { kbEnHechos } from '../../live/parking.ts';
import { kbTeEspera } from '../../live/phase.ts';
import type { KanbanCard } from '../../records.ts';
import { session } from '../outside.ts';
import { type PillState, pillStateOf } from './pill-state.ts';

/** The cards at work, by the chat that owes them. */
export function kbRunningByConv(): Map<string, KanbanCard[]> {
  const running = new Map<string, KanbanCard[]>();
  for (const card of allCards(session.live.KB)) {
    if (card.runState !== 'running' || !card.agentConvId) continue;
    const owed = running.get(card.agentConvId);
    if (owed) owed.push(card);
    else running.set(card.agentConvId, [card]);
  }
  return running;
}

/** When the card asked its user, as its line tells: a drag takes away the stamp of a parked card, or sets a new one. */
const askedAt = ({ aparcadaEn = 0, doneAnswer }: KanbanCard) => doneAnswer?.rkPendAt ?? aparcadaEn;

/** What open cards ask their user, by the chat of their agent. */
export function kbAskedByConv(): Map<string, Asked[]> {
  const asked = new Map<string, Asked[]>();
  for (const board of session.live.KB.boards) {
    for (const card of Object.values(board.cards)) {
      const { agentConvId, paradaPorTi, waitingForUser } = card;
      if (!agentConvId || !waitingForUser || !kbTeEspera(card) || paradaPorTi || kbEnHechos(board, card)) continue;
      const question = { text: waitingForUser.reason, at: askedAt(card) };
      asked.set(agentConvId, [...(asked.get(agentConvId) ?? []), question]);
    }
  }
  return asked;
}

/** The chats whose panels run a turn, also in workspaces that were left, and whether it has yet to begin. */
const workingChats = () =>
  new Map(allLivePanels().flatMap(({ busy, convId, _waits }) => (busy && convId ? [[convId, Boolean(_waits)]] : [])));

export const isAgentWorking = (convId: string | null | undefined): boolean => workingChats().has(convId ?? '');

/** Makes the function that tells how agents stand, for many chats in a row and for as long as nothing changes. */
export function openPillStates(running = kbRunningByConv()): (chat: ConversationIndexEntry | undefined) => PillState {
  const working = workingChats();
  return (chat) =>
    pillStateOf(chat, {
      isWorking: working.has(chat?.id ?? ''),
      isWaiting: working.get(chat?.id ?? ''),
      owesCard: running.has(chat?.id ?? ''),
      isConfirmed: CONVCONFIRM.get(chat?.id ?? ''),
      isReviewed,
    });
}

export const kbAgentPillState = (convId: string | null | undefined, running?: Map<string, KanbanCard[]>): PillState =>
  openPillStates(running)(convOf(convId));
