import { attempt } from '../../base/answer.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { kbEncargoEnCola } from '../owners/queued.ts';
import type { CardParts } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import type { StopFacts } from './decide.ts';

/** What a chat has to do beside the cards that the user stops. */
export function createOtherWork({ board, runner }: CardPorts, parts: CardParts) {
  const { isNote, taskCardIds } = runner.tasks;

  /** Whether it is a task without a card, such as one that the card was sent into. */
  const isWithoutCard = (task: ChatMessage) =>
    Boolean(task._taskPending) && !isNote(task) && taskCardIds([task], true, true).length === 0;

  function hasSibling(host: ChatHost, others: readonly KanbanCard[]): boolean {
    const { kbCardWorking, kbTurnoDeTarjeta } = parts.owners;
    const isInTurn = (card: KanbanCard) =>
      kbCardWorking(card) && kbTurnoDeTarjeta(card, { cerrando: true })?.panel === host.panel;
    return Boolean(host.panel._turnTaskUsers?.some(isWithoutCard)) || others.some(isInTurn);
  }

  /** Whether one of these cards is the chat's. One that is on its way there has left no message yet. */
  const hasCard = (host: ChatHost, others: readonly KanbanCard[]) =>
    others.some((card) => card.runState === 'running' && host.isAgentOf(card));

  function hasTask(host: ChatHost, stopped: ReadonlySet<string>): boolean {
    return host.history().some((task) => {
      if (task.role !== 'user' || !task._taskPending || task._taskStopped || isNote(task)) return false;
      const ids = taskCardIds([task], true, true);
      return ids.length === 0 || ids.some((id) => !stopped.has(id));
    });
  }

  function hasMessage(host: ChatHost, stopped: ReadonlySet<string>): boolean {
    const waiting = host.panel.queue.filter(({ msg }) => !host.history().includes(msg));
    return waiting.some(({ msg }) => ![...stopped].some((id) => kbEncargoEnCola(board, msg, id) === 'sola'));
  }

  return function otherWorkOf(host: ChatHost, stopped: ReadonlySet<string>): Pick<StopFacts, 'hasSibling' | 'hasMore'> {
    const others = board.cards().filter(({ id, paradaPorTi }) => !stopped.has(id) && !paradaPorTi);
    return parts.owners.inOnePass(() => ({
      // In doubt the agent stops.
      hasSibling: attempt(() => hasSibling(host, others)) ?? false,
      hasMore: attempt(() => hasCard(host, others) || hasTask(host, stopped) || hasMessage(host, stopped)) ?? false,
    }));
  };
}
