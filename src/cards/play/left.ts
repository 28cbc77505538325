// Cards on their way to an agent stand in page storage, too: a page that ends leaves them to the next one.
import { parseJson, recordsOf, textOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { isOfAnotherRun } from '../../outcome/tasks/holds.ts';
import type { CardRun } from './attempts.ts';

const KEY = 'kbResolveQueue';

export function leftRuns(storage: KeyValueStorage): CardRun[] {
  return recordsOf(parseJson(readStored(storage, KEY))).flatMap(({ cardId, ejec }) =>
    textOf(cardId) ? { cardId: textOf(cardId), ejec: textOf(ejec) || undefined, isUnseen: true } : [],
  );
}

/**
 * Stores these runs for the next page. What a full storage refuses, its watchdog finds on the board, after its time of
 * grace.
 */
export function keepRuns(storage: KeyValueStorage, runs: readonly CardRun[]): void {
  const kept = runs.map(({ cardId, ejec }) => ({ cardId, ejec }));
  writeStored(storage, KEY, kept.length > 0 ? JSON.stringify(kept) : null);
}

/** Whether the chat has got the task of the card's present run: an earlier page came as far as that, and no further. */
export function hasTask({ panel, history }: ChatHost, card: KanbanCard): boolean {
  const isIt = (message: ChatMessage) => message.kbCard === card.id && !isOfAnotherRun(message, card);
  return panel.queue.some(({ msg }) => isIt(msg)) || history().some(isIt);
}
