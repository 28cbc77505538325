// What the parts of cards at work offer each other. They call one another in circles, so each is made with this record
// and looks into it only when something happens, never while it is being made.
import type { CardRuns } from '../board/card-runs.ts';
import type { KanbanCard } from '../board/records.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { CardLines } from '../outcome/ports.ts';
import type { WatchState } from './watch-state.ts';

export interface OwnerQuestion {
  /** Counts a turn until its panel is free again, not just until it has answered. */
  cerrando?: boolean;
  /** Counts only the turn that the card's own task drives. */
  conduce?: boolean;
}

/** Who works on a card is never stored: it is asked of the live chats. */
export interface Owners extends Pick<CardRuns, 'inOnePass' | 'kbCardFase' | 'kbCardWorking'> {
  /** Whether the manager works the card, because it has no agent, or none that is left. */
  kbIsZuvRouted(card: Pick<Partial<KanbanCard>, 'agentConvId'>): boolean;
  /**
   * Whether the card stands in "En proceso" although nobody was set to work on it, such as one that was dragged there. The
   * user's own stop leaves none.
   */
  isLeftAlone(card: KanbanCard): boolean;
  /** The chat whose turn works the card. */
  kbTurnoDeTarjeta(card: KanbanCard, question?: OwnerQuestion): ChatHost | null;
}

export interface Play extends Pick<CardRuns, 'kbRunCards'> {
  /** Goes on with the cards that the page before has left on their way to an agent, once the chats are there. */
  start(): void;
  /**
   * Whether the task of the card's present execution is still on its way to an agent: nobody else may judge the card
   * yet.
   */
  isDelivering(card: KanbanCard): boolean;
  /**
   * Delivers the task of a running card that no chat has got, because the application ended between ▶ and the delivery.
   * The card joins the others, in the execution that it is in. Does nothing while `isDelivering`.
   */
  deliver(card: KanbanCard): void;
}

export type CardStops = Pick<CardRuns, 'kbStopCard' | 'kbCardsGone'>;

export interface Nudges {
  /**
   * Starts a turn by itself on words that the user does not see, for these cards alone. False when nothing was sent: the
   * history is then as it was.
   */
  kbHiddenTurn(host: ChatHost, text: string, cardIds: readonly string[]): boolean;
}

/** The line in the chat below the last reply on a parked card. */
export interface ReviewLines extends Pick<CardLines, 'lineaSinGuardar' | 'reintentaGuardarLinea'> {
  /** Writes the lines that the chat's cards still owe, then lets its queue go on. Answers how many there were. */
  kbLineasPendientes(host: ChatHost): number;
  /** Ties cards to the review lines of this history again. True when one changed. */
  religaLineasDelVigilante(history: readonly ChatMessage[]): boolean;
}

export interface Watchdog {
  kbKeepWorkingTick(): void;
  planKeepWorkingTick(): void;
  /** Begins to look, once a minute. */
  start(): void;
}

export interface CardParts {
  state: WatchState;
  /** What the manager's cards may spend together, as the manager's chat renews it. */
  group: NonNullable<ChatHost['cardGroup']>;
  owners: Owners;
  play: Play;
  stops: CardStops;
  nudges: Nudges;
  lines: ReviewLines;
  watchdog: Watchdog;
}
