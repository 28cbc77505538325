import type { ChatPanel } from '../../conversations/page/index.ts';
import type { CardPhase, KanbanCard } from '../records.ts';

export interface PlayOptions {
  /** Only the card's own play control brings a parked card back to work. */
  unpark?: boolean;
}

export interface StopOptions {
  /** Set by a drag: cut the turn even when it carries other cards. */
  forzarCorte?: boolean;
  /** Every card that the same gesture stops. */
  tambien?: string[];
}

export interface TurnQuery {
  /** A turn that has settled and is still being closed counts. */
  cerrando?: boolean;
  /** Only the turn that drives the card counts. */
  conduce?: boolean;
}

/** What the board needs of cards at work. */
export interface CardRuns {
  play(cards: KanbanCard[], options?: PlayOptions): void;
  stop(card: KanbanCard, options?: StopOptions): void;
  /** Whether a turn works the card now, whatever its `runState` says. */
  working(card: KanbanCard): boolean;
  phase(card: KanbanCard, now?: number): CardPhase;
  /** The tooltip of the run indicator. */
  phaseTitle(phase: CardPhase): string;
  /** The live panel whose turn works the card. */
  turnOf(card: KanbanCard, query?: TurnQuery): ChatPanel | null;
}

/** A card's answer and the done line in its chat are one thing shown twice; this is what the board needs of it. */
export interface DoneLines {
  isReviewed(key: string): boolean;
  /** Sets every copy of the line, and its chat's state when it is the `newest` there. Answers the new state. */
  set(key: string, reviewed: boolean, newest: boolean): boolean;
  /** Gives the body of a card's answer, or its check button, the look of that state. */
  paint(el: HTMLElement, reviewed: boolean): void;
  /** The key of the chat's newest stored line. */
  newestOf(chatKey: string): string | undefined;
  /** How often the application has accepted the lines of this key's chat; a double click must not undo one. */
  autoGreen(key: string): number;
}
