// A card that does not advance rests longer and longer, and is the user's in the end.
import { KB_DESCANSO_MAX } from '../../board/lifecycle/budgets.ts';
import { kbEnRevision } from '../../board/live/parking.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CardParts } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { forgetCard, kbUnblocked } from '../watch-state.ts';
import type { Changes } from './changes.ts';
import { KB_STALL_MAX, restLength } from './limits.ts';
import { NOTICES, REASONS } from './texts.ts';

export function createRests({ board, clock, live }: CardPorts, parts: CardParts, { change }: Changes) {
  const { state } = parts;

  /** Writes a notice into a chat: the application's own word, never taken for the agent's. */
  function tell(host: ChatHost, content: string): void {
    const notice = { role: 'assistant', content, ts: clock.now(), _aviso: true } as const;
    host.history().push(notice);
    host.draw(notice);
    void host.save();
  }

  /** Halts a card on which nobody works any more. */
  function halt(card: KanbanCard): void {
    change(card, { runState: 'idle', runReqId: null });
    forgetCard(state, card);
  }

  /**
   * Moves a card to "Para revisar". `withLine`: its chat is to say so. False when the card was not at work where it
   * stands.
   */
  function park(card: KanbanCard, { reason, withLine = true }: { reason: string; withLine?: boolean }): boolean {
    halt(card);
    const hasMoved = board.kbAParaRevisar(card, reason);
    if (hasMoved && withLine) card.lineaRevisarPendiente = true;
    return hasMoved;
  }

  /** Tells the chat of cards that were given up: by a line below the work on those to review, else by a notice. */
  function tellGivenUp(host: ChatHost | undefined, cards: readonly KanbanCard[], notice: string): void {
    if (!host) return;
    if (cards.some((card) => kbEnRevision(live.KB, card))) parts.lines.kbLineasPendientes(host);
    else tell(host, notice);
  }

  function giveUp(card: KanbanCard, reason: string): void {
    park(card, { reason });
    change(card, { nudgeAfter: 0, restCount: KB_DESCANSO_MAX + 1, lineaRevisarPendiente: true });
  }

  /** Has a card rest, which gives its nudges back. False when there were too many rests, and the card was given up. */
  function kbDescansa(card: KanbanCard): boolean {
    const restCount = (card.restCount ?? 0) + 1;
    if (restCount <= KB_DESCANSO_MAX) {
      change(card, { restCount, nudgeAfter: clock.now() + restLength(restCount), nudgeCount: 0 });
      return true;
    }
    giveUp(card, REASONS.noProgress);
    return false;
  }

  return {
    tell,
    halt,
    park,
    giveUp,
    tellGivenUp,
    kbDescansa,

    /** Notes that nothing can be done for the card now. That costs it a rest when it goes on for long. */
    kbBlockedTooLong(card: KanbanCard, watched: number, host?: ChatHost): void {
      if ((card.nudgeAfter ?? 0) > clock.now()) return;
      const since = state._kbBlockedSince.get(card.id);
      if (since === undefined) state._kbBlockedSince.set(card.id, watched);
      if (since === undefined || watched - since < KB_STALL_MAX) return;
      kbUnblocked(state, card);
      if (!kbDescansa(card)) tellGivenUp(host, [card], NOTICES.blocked);
    },
  };
}

export type Rests = ReturnType<typeof createRests>;
