// Turns that the application starts for a card.
import { attempt } from '../base/answer.ts';
import type { KanbanCard } from '../board/records.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { isOfAnotherRun } from '../outcome/tasks/holds.ts';
import { isIdle } from '../turns/runner/chat-state.ts';
import type { Nudges } from './parts.ts';
import { kbTaskText } from './play/task-text.ts';
import type { CardPorts } from './ports.ts';

export function createNudges({ board, kbFilePaths, runner }: CardPorts): Nudges {
  const isTaskOf = (message: ChatMessage, card: KanbanCard) =>
    message.role === 'user' &&
    (!message._hidden || message._taskPending) &&
    !isOfAnotherRun(message, card) &&
    runner.tasks.taskCardIds([message], true, true).includes(card.id);

  /** A card that had another agent may never have been a task of this chat. Then the note is its task, and says it all. */
  function broughtAlong(host: ChatHost, content: string, cards: readonly KanbanCard[]): Partial<ChatMessage> {
    const brought = cards.filter((card) => !host.history().some((message) => isTaskOf(message, card)));
    if (brought.length === 0) return {};
    const tasks = brought.map((card) => kbTaskText(card, { kbLines: board.kbLines, kbFilePaths }));
    return {
      content: [content, ...tasks].join('\n\n'),
      kbCardIds: brought.map(({ id }) => id),
      kbCardSnaps: Object.fromEntries(brought.map(({ id }) => [id, board.kbSnapOf(id)])),
    };
  }

  function noteFor(host: ChatHost, content: string, cardIds: readonly string[]): ChatMessage {
    const note: ChatMessage = { role: 'user', _hidden: true, _redrive: true, content };
    if (cardIds.length === 0) return note;
    const cards = board.cards().filter(({ id }) => cardIds.includes(id));
    const runOf = (cardId: string) => cards.find(({ id }) => id === cardId)?.executionId ?? null;
    return {
      ...note,
      _paraTarjetas: [...cardIds],
      _ejecucionDe: Object.fromEntries(cardIds.map((id) => [id, runOf(id)])),
      ...broughtAlong(host, content, cards),
    };
  }

  return {
    kbHiddenTurn(host, text, cardIds) {
      const { panel } = host;
      const { reqId } = panel;
      if (!host.isCurrent() || !isIdle(host) || panel._hydrating) return false;
      if (runner.pauses.empujeEsperaACortada(host, cardIds)) return false;
      const history = host.history();
      const note = noteFor(host, text, cardIds);
      history.push(note);
      // The turn stores it before anything is asked. One that failed to begin has said so below the note.
      attempt(() => runner.runs.start(host, { automatic: true }));
      if (panel.reqId !== reqId || history.at(-1) !== note) return true;
      history.pop();
      return false;
    },
  };
}
