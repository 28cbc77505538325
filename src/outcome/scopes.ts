// What a turn must deliver, and the three ways in which two lists of scopes compare: same, covering, overlapping.

import type { ChatMessage } from '../conversations/records.ts';
import type { DeliveryScope } from '../conversations/reply-fields.ts';
import { isNamed } from './tasks/kinds.ts';
import { taskText, writtenText } from './wait-answers.ts';

export type Scopes = readonly DeliveryScope[];
export type MaybeScopes = Scopes | null | undefined;

/** The turn's frozen cards by id; null for one that is gone. */
type TurnCards = ReadonlyMap<string, { readonly executionId?: string | null } | null>;

function ownedCardIds(task: ChatMessage): string[] {
  // The cards on a message that answers a wait and adds a task belong to the answer, not to the new task.
  const mixed = taskText(task) !== writtenText(task);
  const carried = mixed ? [] : [...(task.kbCardIds ?? []), ...(task.kbCard ? [task.kbCard] : [])];
  return [...new Set([...(task._ownedCardIds ?? []), ...carried])];
}

function isActive(task: ChatMessage, cardId: string): boolean {
  return !task._taskWaitingUser?.ids?.includes(cardId) && !task._reviewCompletedCardIds?.includes(cardId);
}

/** Whether the user wrote the message for a task that was at work. It is delivered with that task. */
const isNote = ({ _duenos }: ChatMessage, tasks: readonly ChatMessage[]) =>
  tasks.some((task) => isNamed(task, _duenos));

/**
 * What the turn's tasks must deliver. `selectedIds` asks for these cards alone, also when they wait or are already
 * complete.
 */
export function deliveryScopes(
  users: readonly ChatMessage[] | null | undefined,
  cards?: TurnCards | null,
  selectedIds?: readonly string[] | null,
): DeliveryScope[] {
  return (users ?? []).flatMap((task, _at, tasks): DeliveryScope[] => {
    const owner = task._taskExecution ?? '';
    const owned = ownedCardIds(task);
    if (owned.length === 0)
      return selectedIds || isNote(task, tasks) ? [] : [{ owner, cardId: null, executionId: null }];
    return owned
      .filter((id) => !task._retiredCardIds?.includes(id) && (!cards || cards.has(id)))
      .filter((id) => (selectedIds ? selectedIds.includes(id) : isActive(task, id)))
      .map((cardId) => ({
        owner,
        cardId,
        executionId: cards?.get(cardId)?.executionId || task.kbCardSnaps?.[cardId]?.executionId || null,
        grouped: owned.length > 1,
      }));
  });
}

function holds(scopes: Scopes, { owner, cardId, executionId }: DeliveryScope): boolean {
  return scopes.some((scope) => scope.owner === owner && scope.cardId === cardId && scope.executionId === executionId);
}

export function overlaps(a: Scopes, b: Scopes): boolean {
  return a.some((scope) => holds(b, scope));
}

/** Whether `outer` holds all scopes of `inner`. Unlike `cubre`, true for an empty `inner` and for two missing lists. */
export function covers(outer: MaybeScopes, inner: MaybeScopes): boolean {
  if (!outer && !inner) return true;
  return Array.isArray(outer) && Array.isArray(inner) && inner.every((scope) => holds(outer, scope));
}

/** Whether a stored unit, of the scopes `inner`, belongs to a turn that may have more scopes. */
export function cubre(outer: MaybeScopes, inner: MaybeScopes): boolean {
  return Boolean(inner?.length) && covers(outer, inner);
}

function sortedKeys(scopes: Scopes): string {
  return scopes
    .map((scope) => JSON.stringify([scope.owner || null, scope.cardId || null, scope.executionId || null]))
    .sort()
    .join();
}

/** Whether both lists name the same scopes, in any order. An empty list is the same as no other. */
export function sameScopes(a: MaybeScopes, b: MaybeScopes): boolean {
  return Array.isArray(a) && Array.isArray(b) && a.length > 0 && sortedKeys(a) === sortedKeys(b);
}
