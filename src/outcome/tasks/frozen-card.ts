import type { KanbanCard } from '../../board/records.ts';
import type { FrozenCard } from '../../conversations/live/outcome.ts';

/** What a card asks for at this moment. Stored receipts carry it too. */
export const cardScope = ({ title, content }: KanbanCard) => JSON.stringify([title ?? '', content ?? '']);

export const freezeCard = (card: KanbanCard, requestId: string | null): FrozenCard => ({
  card,
  scope: cardScope(card),
  executionId: card.executionId || null,
  agentConvId: card.agentConvId || null,
  requestId,
});

/** Whether the card is still the one that the turn was given, and no other turn has taken it since. */
export function isAsFrozen(card: KanbanCard, frozen: FrozenCard): boolean {
  const now = freezeCard(card, card.runReqId || null);
  return (Object.keys(now) as (keyof FrozenCard)[]).every((field) => now[field] === frozen[field]);
}
