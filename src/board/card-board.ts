import type { CardSnapshot } from '../conversations/card-fields.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { CardAnswer, CompletionReceipt, KanbanCard } from './records.ts';

/**
 * The live board, as agents' work sees and moves it. A move neither saves nor repaints: that is up to the caller,
 * who does it once for all of its changes.
 */
export interface CardBoard {
  /** False until a board is there. What a board that is not loaded lacks proves nothing. */
  isLoaded(): boolean;
  /** The live cards of every board. */
  cards(): KanbanCard[];
  /** A card's content as plain text on one line. */
  kbText(html: string): string;
  /** The same as an agent is to read it: with its lines, their indentation and the numbers of a list. */
  kbLines(html: string): string;
  kbSnapOf(cardId: string): CardSnapshot | null;
  /** Reads a card's task message. Null for any other text. */
  parseKbTaskText(text: string): { id: string; title: string; body: string } | null;

  /** The user has deleted the card. One that the board merely lacks may still come, with the board of another computer. */
  kbBorrada(cardId: string): boolean;
  /** The card stands in "Para revisar", so no turn carries it. */
  kbAparcadaId(cardId: string): boolean;
  /** The card stands in its board's done column, or on no real board. */
  kbEnHechos(card: KanbanCard): boolean;
  /** The id of its board's "En proceso" column. */
  kbColEnProceso(card: KanbanCard): string | undefined;
  /** Sets the card to work, at the top of "En proceso". False when that changed nothing. */
  kbATrabajando(card: KanbanCard): boolean;
  /** Moves the card from "En proceso" to the top of "Para revisar". False when it was not there. */
  kbAParaRevisar(card: KanbanCard, reason: string): boolean;
  /**
   * Completes the card, whose work is verified, at the top of "Completado". One without an answer shows none. `line` is
   * the key of the chat's line, which is not on disk yet; a turn that goes on has none.
   */
  kbCompleta(card: KanbanCard, done: { answer: CardAnswer | null; line?: string; receipt: CompletionReceipt }): void;
  /** Puts the card on top of "Completado", as its user does by hand: Ctrl+Z takes that back. */
  kbCierra(card: KanbanCard): void;
  /** Takes those of the chat's parked cards back to work that the turn about to begin will carry. */
  kbAdoptaLoQueSeTrabaja(host: ChatHost): void;

  save(): void;
  /** Does nothing while the board is not shown. */
  repaint(): void;
  /** Repaints embeds, run indicators and agent pills, once a frame at most. */
  refreshKbAgentPills(): void;
}
