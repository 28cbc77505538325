// One try to bring a card to a chat. At any wait it may be overtaken: by a stop, a deletion, another ▶ or its own time.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { kbCardAnywhere } from '../../board/live/general.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CardPorts } from '../ports.ts';

const KB_ENTREGA_TOPE_MS = 90_000;

/** A card in the execution that ▶ gave it. */
export interface CardRun {
  readonly cardId: string;
  readonly ejec: string | undefined;
  /**
   * Whether an earlier page has left it, or the watchdog sends it. Then nobody may be there to read a notice, and a
   * chat may have the task already.
   */
  readonly isUnseen: boolean;
}

export interface CardDeliveryAttempt extends CardRun {
  /** The chat that has the task, so this can fail no more. */
  entregada?: ChatHost;
  /** It must never send again. */
  caducada: boolean;
  /** Gives back what it holds, should its time run out. */
  alCaducar?: () => void;
}

/** Whether a chat has got the task. */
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

    /** The chat that has got the task; nothing when none has. "tope": it took too long or broke. */
    async kbEntregaEnOrden(run: CardRun, deliver: Deliverer): Promise<ChatHost | 'tope' | undefined> {
      const current: CardDeliveryAttempt = { ...run, caducada: false };
      const work = attemptAsync(() => deliver(current));
      const isDelivered = await within(clock, KB_ENTREGA_TOPE_MS, work, undefined);
      if (current.entregada || isDelivered !== undefined) return current.entregada;
      current.caducada = true;
      attempt(() => current.alCaducar?.());
      return 'tope';
    },
  };
}
