// The cards of a turn that begins are bound to its request, and shown at work.
import type { CardBoard } from '../../../board/card-board.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import { isOfAnotherRun } from '../../../outcome/tasks/holds.ts';

export interface CardBinding {
  /** The chat that the turn is in. */
  host: Pick<ChatHost, 'isAgentOf'>;
  reqId: string;
  isAutomatic: boolean;
  tasks: readonly ChatMessage[];
  cardIds: readonly string[];
  /** The requests of the turns that run by now. */
  liveReqIds: ReadonlySet<string | null | undefined>;
}

const isPlayedAgain = (card: KanbanCard, tasks: readonly ChatMessage[]) =>
  tasks.some((task) => isOfAnotherRun(task, card));

function bindRunning(board: CardBoard, card: KanbanCard, binding: CardBinding, isFree: boolean): boolean {
  const { reqId, liveReqIds, isAutomatic } = binding;
  const moved = isFree && board.kbATrabajando(card);
  if (card.runReqId && liveReqIds.has(card.runReqId)) return moved;
  if (isFree && !isAutomatic && card.noAutoRecover) {
    // The user has stopped its agent a moment ago, and has it go on.
    card.noAutoRecover = false;
    delete card.revisarMotivo;
  }
  card.runReqId = reqId;
  return true;
}

function bindIdle(board: CardBoard, card: KanbanCard, { reqId, isAutomatic, tasks }: CardBinding): boolean {
  const inProgress = board.kbColEnProceso(card);
  const isOurs = !isPlayedAgain(card, tasks);
  if (isAutomatic && card.noAutoRecover) {
    // The turn works it all the same, but no later one may start for it by itself.
    if (!isOurs || !inProgress || !board.kbATrabajando(card)) return false;
  } else {
    if (inProgress && card.column !== inProgress && !isOurs) return false;
    board.kbATrabajando(card);
    Object.assign(card, { runState: 'running', noAutoRecover: false });
    delete card.paraRevisarAqui;
  }
  card.runReqId = reqId;
  return true;
}

function bind(board: CardBoard, card: KanbanCard, binding: CardBinding): boolean {
  const { host, tasks } = binding;
  if (!host.isAgentOf(card) || board.kbAparcadaId(card.id)) return false;
  const isFree = !card.paradaPorTi && !card.waitingForUser && !board.kbEnHechos(card);
  if (card.runState === 'running') return bindRunning(board, card, binding, isFree && !isPlayedAgain(card, tasks));
  return card.runState === 'idle' && isFree && bindIdle(board, card, binding);
}

export function bindCards(board: CardBoard, binding: CardBinding): void {
  const cardOf = cardFinder(board);
  const owned = binding.cardIds.flatMap((id) => cardOf(id) ?? []);
  const changed = owned.filter((card) => bind(board, card, binding));
  if (changed.length > 0) {
    board.save();
    board.repaint();
  }
  board.refreshKbAgentPills();
}
