import type { Clock } from '../base/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { CardBoard } from '../board/card-board.ts';
import type { CardRuns } from '../board/card-runs.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { Repairs } from './repairs.ts';
import type { ReplyOutcome, ReplyTurn } from './reply-outcome.ts';
import type { Tasks } from './tasks/index.ts';

/** The most automatic turns in a row that count. The next one is refused, and so is one more message among agents. */
export const AUTO_CHAIN_MAX = 6;

export interface AutoTurnOptions {
  /** False for a flow with a budget of its own, and for a task that something outside it has cut. */
  counts?: boolean;
}

/** The user's stop, and the gate of everything that starts by itself. */
export interface StopGate {
  isUserStopped(host: ChatHost): boolean;
  /** Notes that the user has stopped the chat. That holds at once, whatever the store does. */
  markUserStopped(host: ChatHost): void;
  /** Whether a turn may begin by itself now, which is then counted. Only the end of the chain is told in the chat. */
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
  reintentaGuardarLinea(lineKey: string, message: ChatMessage): void;
  /** Writes the pending review lines of a chat's cards, then lets its queue go on. */
  kbLineasPendientes(host: ChatHost): void;
}

/** What a reply says of cards, beside completing them. Owner: cards. */
export interface CardClaims {
  /** Sends cards of this chat back to work that the reply calls done although the turn did not carry them. */
  kbReclamaHechas(turn: ReplyTurn): void;
  /** How the agent is to close the cards of its turn. Empty for a turn without cards. */
  kbCierreSiTarjetas(host: ChatHost): string;
}

/** The user's rules that no reply may break. `owners` are those of the user who shared the chat, in place of the own. */
export interface RuleBook {
  /** The texts of the rules that hold, in their order. */
  active(owners?: readonly string[]): readonly string[];
  /** What each request says of them. */
  tail(owners?: readonly string[]): string;
}

/** Small questions to a cheap model, each of which the user may switch on. */
export interface SmallJobs {
  /** Answers the question. Null for "no verdict", also when the job is switched off. Never rejects. */
  runSubtask(job: 'nncheck' | 'critic', prompt: string, timeoutMs: number): Promise<string | null>;
}

/** What outcome needs of the page around it. */
export interface OutcomePorts extends SmallJobs {
  clock: Clock;
  storage: KeyValueStorage;
  board: CardBoard;
  cards: Pick<CardRuns, 'kbCardWorking' | 'kbStopCard'>;
  rules: RuleBook;
  chats: { all(): ChatHost[] };
  /** A new key for a done line; `chatKey` is the chat's `keys().doneLine`. */
  nuevaClaveLinea(chatKey: string): string;
  /** Repaints the overview, once for all calls that come together. */
  repaintOverview(): void;
}

/** What the parts of outcome call of each other and of turns. Looked into only when something happens. */
export interface OutcomeParts {
  outcome: ReplyOutcome;
  repairs: Repairs;
  stops: StopGate;
  runs: TurnStarter;
  tasks: Tasks;
}
