// One try to bring a card to a chat. At any wait it may be overtaken: by a stop, a deletion, another ▶ or its own time.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { kbCardAnywhere } from '../../board/live/general.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { CardPorts } from '../ports.ts';

const KB_ENTREGA_TOPE_MS = 90_000;

/** A card in the execution that ▶ gave it. */
export interface CardRun {
  readonly cardId: string;
  readonly ejec: string | undefined;
}

export interface CardDeliveryAttempt extends CardRun {
  /** The chat has the task, so this can fail no more. */
  entregada: boolean;
  /** It must never send again. */
  caducada: boolean;
  /** Gives back what it holds, should its time run out. */
  alCaducar?: () => void;
}

/** Whether the chat has got the task. */
export type Deliverer = (attempt: CardDeliveryAttempt) => Promise<boolean>;

export type Attempts = ReturnType<typeof createAttempts>;

export function createAttempts({ clock, live }: Pick<CardPorts, 'clock' | 'live'>) {
  /** The card, for as long as it is at work in this execution. */
  function cardAtWork({ cardId, ejec }: CardRun): KanbanCard | undefined {
    const card = kbCardAnywhere(live.KB, cardId);
    return card?.runState === 'running' && card.executionId === ejec ? card : undefined;
  }

  return {
    cardAtWork,

    /** The card, for as long as the attempt may act. */
    kbIntentoVigente: (attempt: CardDeliveryAttempt) => (attempt.caducada ? undefined : cardAtWork(attempt)),

    /** "tope": it took too long or broke. */
    async kbEntregaEnOrden({ cardId, ejec }: CardRun, deliver: Deliverer): Promise<boolean | 'tope'> {
      const current: CardDeliveryAttempt = { cardId, ejec, entregada: false, caducada: false };
      const work = attemptAsync(() => deliver(current));
      const isDelivered = await within(clock, KB_ENTREGA_TOPE_MS, work, undefined);
      if (current.entregada) return true;
      if (isDelivered !== undefined) return isDelivered;
      current.caducada = true;
      attempt(() => current.alCaducar?.());
      return 'tope';
    },
  };
}
