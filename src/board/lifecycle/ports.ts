import type { Clock } from '../../base/clock.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { KanbanCard } from '../records.ts';
import type { LiveBoard } from '../session/state.ts';

/** The tasks that a chat's messages stand for. Owner: outcome. */
export interface TurnTasks {
  taskCardIds(tasks: readonly ChatMessage[], withWaiting?: boolean, withParked?: boolean): string[];
  /** What the next turn takes. It changes nothing. */
  taskUsersForTurn(history: readonly ChatMessage[]): ChatMessage[];
  /** Whether the message is a bare "go on". */
  esSoloSigue(message: ChatMessage): boolean;
  /** Whether the card was played again since the task took it. */
  isOfAnotherRun(task: ChatMessage, card: KanbanCard): boolean;
  /** Ends what the task asks of its user about the card. */
  endWait(task: ChatMessage, cardId: string): void;
  /** The cards that a reply calls done, each once. */
  doneIds(reply: string): readonly string[];
}

export interface LifecyclePorts {
  live: LiveBoard;
  clock: Clock;
  tasks: TurnTasks;
  save(): void;
  /** Does nothing while the board is not shown. */
  repaint(): void;
}
