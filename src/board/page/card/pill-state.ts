import type { ConversationIndexEntry } from '../../../conversations/records.ts';

export type PillState = 'working' | 'waiting' | 'err' | 'owed' | 'pending' | 'ok' | 'idle' | 'none';

export const PILL_TEXTS: Record<PillState, string> = {
  working: 'Trabajando ahora',
  waiting: 'Espera su turno',
  err: 'Se detuvo o falló',
  owed: 'Tarea del tablero pendiente',
  pending: 'Terminó — pendiente de confirmar',
  ok: 'Libre (confirmado)',
  idle: 'Libre',
  none: 'Libre',
};

/** What the chat's own record does not tell. */
interface AgentFacts {
  isWorking: boolean;
  /** Its turn has not begun. */
  isWaiting?: boolean;
  /** Whether one of its cards is at work, or should be. */
  owesCard: boolean;
  /** Whether its newest done line is confirmed; undefined when that was never recorded. */
  isConfirmed: boolean | undefined;
  isReviewed(lineKey: string): boolean;
}

/** The first state that holds. A failure outranks the work that waits behind it. */
export function pillStateOf(chat: ConversationIndexEntry | undefined, facts: AgentFacts): PillState {
  if (!chat) return 'none';
  if (facts.isWorking) return facts.isWaiting ? 'waiting' : 'working';
  if (chat.state === 'stopped' || chat.state === 'errored' || chat.lastError) return 'err';
  if (chat.state === 'waiting' || facts.owesCard) return 'owed';
  if (!chat.lastSummary) return 'idle';
  return (facts.isConfirmed ?? facts.isReviewed(`${chat.id}|${chat.lastSummary}`)) ? 'ok' : 'pending';
}
