import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { deliveryScopes } from '../scopes.ts';
import type { Tasks } from '../tasks/index.ts';

/** A task of the turn, with the cards that the turn works on for it. */
export interface TurnTask {
  user: ChatMessage;
  cardIds: readonly string[];
  /**
   * Whether it delivers something of its own: it has no cards, and is no note to another task. One whose cards all
   * rest, or are gone, delivers nothing.
   */
  isPlain: boolean;
}

export function turnTasks({ panel, history }: ChatHost, { taskUsersForTurn, turnoCardIds }: Tasks): TurnTask[] {
  const users = panel._turnTaskUsers ?? taskUsersForTurn(history());
  const scopes = deliveryScopes(users, panel._turnTaskCards);
  const plain = new Set(scopes.filter(({ cardId }) => cardId === null).map(({ owner }) => owner));
  return users.map((user) => ({
    user,
    cardIds: turnoCardIds(panel, [user]),
    isPlain: plain.has(user._taskExecution ?? ''),
  }));
}

/** The task that keeps what becomes of the card's count, also while the card is parked. */
export const keeperOf = (cardId: string, users: readonly ChatMessage[], { taskCardIds }: Tasks) =>
  users.find((task) => taskCardIds([task], false, true).includes(cardId));
