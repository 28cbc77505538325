// What the live chats know of the cards that run: who has their tasks, and which of them wait for an answer.
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskKey } from '../../conversations/task-fields.ts';
import { isOfAnotherRun } from '../../outcome/tasks/holds.ts';
import { isHeld, taskKey } from '../../outcome/tasks/kinds.ts';

export interface Question {
  /** The waiting task. */
  owner: TaskKey | undefined;
  reason: string;
}

interface CardTasks {
  /** What tasks ask the user, by card id. */
  questions: ReadonlyMap<string, Question>;
  /** The cards whose tasks stand still until the user acts. */
  stalled: ReadonlySet<string>;
  /**
   * The chats that have the task of an untouched card in their history, or of one without an agent, and that of any card
   * in their queue.
   */
  holders: ReadonlyMap<string, ReadonlyMap<ChatHost, 'taken' | 'queued'>>;
}

type Cards = ReadonlyMap<string, KanbanCard>;

/** Whether nothing was ever done about the card in its present run, so that its task may not have got anywhere. */
export const isUntouched = ({ runReqId, nudgeCount, verifyCount, cierreCount, restCount }: KanbanCard) =>
  !runReqId && !nudgeCount && !verifyCount && !cierreCount && !restCount;

/** Reads each chat once, however many cards there are. */
export function readTasks(hosts: readonly ChatHost[], running: Cards): CardTasks {
  const sought = new Map([...running].filter(([, card]) => !card.agentConvId || isUntouched(card)));
  const questions = new Map<string, Question>();
  const stalled = new Set<string>();
  const holders = new Map<string, Map<ChatHost, 'taken' | 'queued'>>();

  function hold(message: ChatMessage, card: KanbanCard | undefined, host: ChatHost, how: 'taken' | 'queued'): void {
    if (!card || isOfAnotherRun(message, card)) return;
    const known = holders.get(card.id) ?? new Map();
    holders.set(card.id, known.set(host, how));
  }

  function note(message: ChatMessage, cards: Cards, host: ChatHost, how: 'taken' | 'queued'): void {
    const { kbCard, kbCardIds, _ownedCardIds } = message;
    if (kbCard) hold(message, cards.get(kbCard), host, how);
    if (kbCardIds) for (const id of kbCardIds) hold(message, cards.get(id), host, how);
    if (_ownedCardIds) for (const id of _ownedCardIds) hold(message, cards.get(id), host, how);
  }

  function ask(message: ChatMessage): void {
    if (!isHeld(message) || message._taskStopped || message._taskRetired) return;
    for (const [id, { executionId }] of Object.entries(message._countStallCardPrior ?? {})) {
      if ((running.get(id)?.executionId || null) === (executionId || null)) stalled.add(id);
    }
    for (const { ids, reason } of message._taskWaitingUser?.entries ?? []) {
      for (const id of ids) {
        const card = running.get(id);
        const waits = card && !message._retiredCardIds?.includes(id) && !isOfAnotherRun(message, card);
        if (waits && !questions.has(id)) questions.set(id, { owner: taskKey(message), reason });
      }
    }
  }

  for (const host of hosts) {
    const history = host.history();
    for (const message of history) {
      if (message._taskPending) ask(message);
      if (sought.size > 0 && message.role === 'user') note(message, sought, host, 'taken');
    }
    for (const { msg } of host.panel.queue) {
      // One that has just left stays there until the disk has it in the chat.
      if (!history.includes(msg)) note(msg, running, host, 'queued');
    }
  }
  return { questions, stalled, holders };
}
