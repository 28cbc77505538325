// One try to bring a card to a chat. At any wait it may be overtaken: by a stop, a deletion, another ▶ or its own time.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { parseJson, recordsOf, textOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import { kbCardAnywhere } from '../../board/live/general.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { isOfAnotherRun } from '../../outcome/tasks/holds.ts';
import type { CardPorts } from '../ports.ts';

// Cards on their way to an agent stand in page storage, too: a page that ends leaves them to the next one.

const KEY = 'kbResolveQueue';

export function leftRuns(storage: KeyValueStorage): CardRun[] {
  return recordsOf(parseJson(readStored(storage, KEY))).flatMap(({ cardId, ejec }) =>
    textOf(cardId) ? { cardId: textOf(cardId), ejec: textOf(ejec) || undefined, isUnseen: true } : [],
  );
}

/** What a full storage refuses, the watchdog of the next page finds on the board, after its time of grace. */
export function keepRuns(storage: KeyValueStorage, runs: readonly CardRun[]): void {
  const kept = runs.map(({ cardId, ejec }) => ({ cardId, ejec }));
  writeStored(storage, KEY, kept.length > 0 ? JSON.stringify(kept) : null);
}

/** The chat has got the task of the card's present run: an earlier page came as far as that, and no further. */
export function hasTask({ panel, history }: ChatHost, card: KanbanCard): boolean {
  const isIt = (message: ChatMessage) => message.kbCard === card.id && !isOfAnotherRun(message, card);
  return panel.queue.some(({ msg }) => isIt(msg)) || history().some(isIt);
}

const KB_ENTREGA_TOPE_MS = 90_000;

/** A card in the execution that ▶ gave it. */
export interface CardRun {
  readonly cardId: string;
  readonly ejec: string | undefined;
  /**
   * An earlier page has left it, or the watchdog sends it: nobody may be there to read a notice, and a chat may have the
   * task already.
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
