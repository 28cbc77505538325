import type { LiveChat } from '../../../conversations/live/chat.ts';
import { waits } from '../../waits.ts';

export type LostVerdict =
  /** It works, waits by itself, or is too young to tell. */
  | 'fine'
  /** Its engine does not know it. Between two processes of one turn that is so for a moment. */
  | 'missing'
  /** It never got to its engine. */
  | 'unsent';

/**
 * Judges whether a busy chat's turn was lost. `live`: the requests that the engine runs; a further pass of a turn has
 * its id, "_" and a suffix.
 */
export function judgeLost(panel: LiveChat, live: readonly string[], now: number): LostVerdict {
  const { reqId, _waitingTokens, _finalizing, _asksUser, _sentAt, _turnStartedAt } = panel;
  if (_waitingTokens || _finalizing || _asksUser) return 'fine';
  if (!_sentAt) return _turnStartedAt && now - _turnStartedAt > waits.unsentTurn ? 'unsent' : 'fine';
  if (now - _sentAt < waits.sentGrace) return 'fine';
  return live.some((id) => id === reqId || id.startsWith(`${reqId}_`)) ? 'fine' : 'missing';
}
