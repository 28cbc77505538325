import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { Tasks } from './tasks/index.ts';

/** The most automatic turns in a row that count. The next one is refused. */
export const AUTO_CHAIN_MAX = 6;

export interface AutoTurnOptions {
  /** False for a flow with a budget of its own, and for a task that something outside it has cut. */
  counts?: boolean;
}

/** The user's stop, and the gate of everything that starts by itself. */
export interface StopGate {
  isUserStopped(host: ChatHost): boolean;
  /** Holds at once, whatever the store does. */
  markUserStopped(host: ChatHost): void;
  /** Counts the turn that may now begin. Only the end of the chain is told in the chat. */
  autoTurnAllowed(host: ChatHost, options?: AutoTurnOptions): boolean;
}

export interface TurnStarter {
  /**
   * The one way to start a turn. Returns without waiting for it; if one began, the panel's `reqId` is already the new
   * one. An automatic turn takes no focus and lifts no stop. Asking `autoTurnAllowed` first is up to the caller.
   */
  start(host: ChatHost, options: { automatic: boolean }): void;
}

/** Review lines of parked cards. Owner: cards. */
export interface CardLines {
  /** Ties the cards that wait for this line to it, once the line is on disk. */
  kbConfirmaLineaDeTarjetas(lineKey: string): void;
  /** Takes an unsaved line off its message, for the cards' watchdog to write again. Answers how many cards wait for it. */
  lineaSinGuardar(message: ChatMessage, lineKey: string): number;
  /** Saves the line later, again and again until the store has it. */
  reintentaGuardarLinea(host: ChatHost, lineKey: string, message: ChatMessage): void;
  /** Writes the pending review lines of a chat's cards, then lets its queue go on. */
  kbLineasPendientes(host: ChatHost): void;
}

/** What the parts of outcome call of each other and of turns. Looked into only when something happens. */
export interface OutcomeParts {
  stops: StopGate;
  runs: TurnStarter;
  tasks: Tasks;
}
