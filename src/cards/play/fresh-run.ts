// ▶ begins a card anew: nothing that its earlier runs spent, waited for or left behind counts any more.
import { randomBase36 } from '../../base/ids.ts';
import { kbColEnProceso } from '../../board/live/columns.ts';
import { kbRealBoardOf } from '../../board/live/general.ts';
import { putOnTop } from '../../board/live/order.ts';
import type { BoardDocument, KanbanCard } from '../../board/records.ts';
import type { CardPorts } from '../ports.ts';
import { forgetCard, type WatchState } from '../watch-state.ts';

const EXECUTION_LENGTH = 11;

const LEFT_BEHIND = [
  'paradaPorTi',
  'paraRevisarAqui',
  'aparcadaEn',
  'revisarMotivo',
  'waitingForUser',
  'completionProgress',
  'completionReceipt',
  'reviewParked',
] as const satisfies (keyof KanbanCard)[];

/** Names a new run of a card, by which all that belongs to an earlier one is known. */
export const newExecution = () => randomBase36(EXECUTION_LENGTH);

/** Starts the card anew, at the top of "En proceso". */
export function beginRun(document: BoardDocument, card: KanbanCard, now: number): void {
  Object.assign(card, {
    runState: 'running',
    runReqId: null,
    restCount: 0,
    nudgeAfter: 0,
    nudgeCount: 0,
    verifyCount: 0,
    cierreCount: 0,
    noAutoRecover: false,
    updatedAt: now,
  } satisfies Partial<KanbanCard>);
  for (const field of LEFT_BEHIND) delete card[field];
  // What was delivered while the card was parked can be read nowhere else.
  if (!card.doneAnswer?.aparcada) delete card.doneAnswer;
  const board = kbRealBoardOf(document, card.id);
  const progress = board && kbColEnProceso(board);
  if (progress) putOnTop(board, progress.id, card);
}

/** The watchdog looks at the card as for the first time, and may open its workspace at once. */
export function forgetRun(state: WatchState, card: KanbanCard, { spaces }: Pick<CardPorts, 'spaces'>): void {
  forgetCard(state, card);
  const home = spaces.list().find(({ panels }) => panels.includes(card.agentConvId));
  if (!home) return;
  state._kbEsperaIntento.delete(home.id);
  state._kbAutoOpened.delete(home.id);
}
