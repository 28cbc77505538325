// Takes back a card's task that waits in a chat's queue.
import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { QueueEntry } from '../../conversations/live/turn.ts';
import { discardEntry } from '../../turns/runner/queue/leaving.ts';
import { kbEncargoEnCola, kbSacaDeLaCola } from '../owners/queued.ts';
import type { CardPorts } from '../ports.ts';

type Reader = Pick<CardBoard, 'parseKbTaskText'>;

/** Whether the message is on its way into the history, and so can be taken back no more. */
const hasLeft = (host: ChatHost, { _committing, msg }: QueueEntry) => _committing || host.history().includes(msg);

/** Whether the chat is about to begin with the card. */
export const isNext = (host: ChatHost, { id }: KanbanCard, board: Reader): boolean =>
  host.panel.queue.some((entry) => entry._committing && kbEncargoEnCola(board, entry.msg, id) !== null);

/** Takes the card out of whatever waits in the chat's queue. */
export function withdraw(
  host: ChatHost,
  { id }: KanbanCard,
  ports: Pick<CardPorts, 'attachDelete'> & { board: Reader },
): void {
  const { board } = ports;
  const carriers = host.panel.queue.filter((entry) => !hasLeft(host, entry) && kbEncargoEnCola(board, entry.msg, id));
  if (carriers.length === 0) return;
  const emptied = carriers.filter(({ msg }) => kbEncargoEnCola(board, msg, id) === 'sola' || !kbSacaDeLaCola(msg, id));
  for (const entry of carriers) {
    if (emptied.includes(entry)) discardEntry(host, entry, ports);
    else host.redrawQueued(entry);
  }
  host.saveQueue();
}
