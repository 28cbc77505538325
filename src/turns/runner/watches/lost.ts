// A chat may look busy while nothing runs for it any more. Only the engine knows.
import { attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { waits } from '../../waits.ts';
import type { RunnerPorts } from '../ports.ts';

const MISSES_MAX = 3;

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

export function createLostWatch(
  { api, clock, chats }: RunnerPorts,
  settle: (host: ChatHost, options: { presend: boolean }) => void,
) {
  /** Request id to the looks in a row that missed it. */
  let _zombieMiss = new Map<string, number>();

  return async function look(): Promise<void> {
    // Before the chats are looked at: a turn that begins meanwhile is too young to be missed.
    const live = await within(
      clock,
      waits.liveRequests,
      attemptAsync(() => api.liveReqs()),
      undefined,
    );
    // Nothing is given up on missing information.
    if (!Array.isArray(live)) return;
    const misses = new Map<string, number>();
    for (const host of chats.all()) {
      const { busy, reqId } = host.panel;
      if (!busy || !reqId || !host.isCurrent()) continue;
      const verdict = judgeLost(host.panel, live, clock.now());
      const missed = verdict === 'missing' ? (_zombieMiss.get(reqId) ?? 0) + 1 : 0;
      if (verdict === 'unsent' || missed === MISSES_MAX) settle(host, { presend: verdict === 'unsent' });
      else if (missed > 0) misses.set(reqId, missed);
    }
    _zombieMiss = misses;
  };
}
