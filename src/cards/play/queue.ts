// Cards reach their agents one after another, in the order of their ▶: so two of one title share a new agent, and none
// overtakes another on the way to the same chat.
import { attemptAsync } from '../../base/answer.ts';
import { pause } from '../../base/clock.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { CardPorts } from '../ports.ts';
import type { Attempts, CardRun } from './attempts.ts';
import type { Deliverers } from './deliverers.ts';
import { homeOf, kbFindAgentForCard } from './matching.ts';

const NOT_STARTED = 'La tarjeta no pudo iniciarse — pulsa ▶ de nuevo';

interface Entry extends CardRun {
  /** The watchdog sends it, and nobody may be there to read a notice. */
  isUnseen: boolean;
}

export function createDeliveryQueue(
  { board, chats, clock, spaces, toast }: CardPorts,
  { cardAtWork, kbEntregaEnOrden }: Attempts,
  { bindTo, kbRunCardOnAgent, kbRunCardOnNewAgent, kbRunZuvGroup }: Deliverers,
) {
  /** In the order of their ▶, each until its delivery has ended. */
  const _kbResolveQueue = new Set<Entry>();
  let _kbResolving = false;

  function kbFailCardStart(card: KanbanCard, isUnseen: boolean): void {
    Object.assign(card, { runState: 'idle', runReqId: null, updatedAt: clock.now() });
    if (isUnseen) board.kbAParaRevisar(card, NOT_STARTED);
    board.save();
    board.repaint();
    toast(NOT_STARTED);
  }

  /** Whether the card has an agent now: its own, or one that is found by the card's title. */
  function findAgent(card: KanbanCard): boolean {
    const index = chats.index() ?? [];
    if (index.some(({ id }) => id === card.agentConvId)) return true;
    const chat = kbFindAgentForCard(card.title, index);
    if (chat) bindTo(card, chat, homeOf(chat, spaces.list()));
    return chat !== undefined;
  }

  /** Whether a chat has got the task. */
  async function deliver(entry: Entry, card: KanbanCard): Promise<boolean> {
    // Until the index is there, and whole, an agent that is not found may still exist.
    const index = chats.index();
    const isKnown = !card.agentConvId || chats.isWhole() || index?.some(({ id }) => id === card.agentConvId);
    if (!index || !isKnown) return false;
    if (findAgent(card)) return (await kbEntregaEnOrden(entry, kbRunCardOnAgent)) === true;
    const outcome = await kbEntregaEnOrden(entry, kbRunCardOnNewAgent);
    return outcome === true || (outcome === false && (await kbEntregaEnOrden(entry, kbRunZuvGroup)) === true);
  }

  async function serve(entry: Entry): Promise<void> {
    const card = cardAtWork(entry);
    if (!card || (await deliver(entry, card))) return;
    const left = cardAtWork(entry);
    if (left) kbFailCardStart(left, entry.isUnseen);
  }

  async function serveAll(): Promise<void> {
    if (_kbResolving) return;
    _kbResolving = true;
    for (const entry of _kbResolveQueue) {
      // The board is written first: after a kill, no chat may have a task that the board knows nothing of.
      await pause(clock, 0);
      // One that breaks leaves its card to the watchdog.
      await attemptAsync(() => serve(entry));
      _kbResolveQueue.delete(entry);
    }
    _kbResolving = false;
  }

  return {
    isDelivering: ({ id, executionId }: KanbanCard) =>
      [..._kbResolveQueue].some(({ cardId, ejec }) => cardId === id && ejec === executionId),

    add(cards: readonly KanbanCard[], { isUnseen = false } = {}): void {
      for (const { id, executionId } of cards) _kbResolveQueue.add({ cardId: id, ejec: executionId, isUnseen });
      void serveAll();
    },
  };
}
