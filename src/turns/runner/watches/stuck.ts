// What the stuck watch makes of a silence. A model may only guess about it, so a turn is cut on two guesses in a row,
// with no sign of life between them.
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';

export const STUCK_MS = 15 * MINUTE;
const STUCK_RECARGA_MS = 2 * HOUR;
const STUCK_JUICIOS_MAX = 3;
const RESTARTS_MAX = 2;
/** A restart needs so many. */
const JUICIOS_DE_RECARGA = 2;

const LONG_STEP = /install|build|test|download|compil|packag|bundl|deploy/i;

/** How long a turn has shown nothing, once that is too long; else 0. */
export function silenceOf(
  { busy, _stuckChecking, _asksUser, _lastActivity = 0, _lastStatus = '' }: LiveChat,
  now: number,
): number {
  const silence = now - _lastActivity;
  const isLong = silence > (LONG_STEP.test(_lastStatus) ? 2 * STUCK_MS : STUCK_MS);
  return busy && !_stuckChecking && !_asksUser && isLong ? silence : 0;
}

export const hasJudge = ({ _stuckRestarts = 0, _stuckJudged = 0 }: LiveChat) =>
  _stuckRestarts < RESTARTS_MAX && _stuckJudged < STUCK_JUICIOS_MAX;

/** What a silence that goes on gives back of a budget that was spent without a restart. */
export function refill(panel: LiveChat, now: number): Pick<LiveChat, '_stuckRecarga' | '_stuckJudged'> {
  const { _stuckRestarts = 0, _stuckRecarga = 0, _lastActivity = 0 } = panel;
  if (hasJudge(panel) || _stuckRestarts >= RESTARTS_MAX) return {};
  if (!_stuckRecarga || _lastActivity > _stuckRecarga) return { _stuckRecarga: now };
  if (now - _stuckRecarga < STUCK_RECARGA_MS) return {};
  return { _stuckRecarga: now, _stuckJudged: STUCK_JUICIOS_MAX - JUICIOS_DE_RECARGA };
}

/** Anything but this one word, in whatever case, leaves the turn alone. */
export const saysStuck = (answer: string) => /^STUCK(?![A-Z])/.test(answer.trim().toUpperCase());

export type StuckVerdict =
  /** The turn has ended, or another one has followed. */
  | 'over'
  | 'works'
  /** It has shown a sign of life while the judge thought. */
  | 'moved'
  | 'suspect'
  | 'hangs';

/** `asked`: the turn as it was when the judge was asked. */
export function judgeStuck(
  { busy, reqId, _lastActivity, _stuckPrimero }: LiveChat,
  asked: Pick<LiveChat, 'reqId' | '_lastActivity'>,
  isStuck: boolean,
): StuckVerdict {
  if (!busy || reqId !== asked.reqId) return 'over';
  if (!isStuck || !reqId) return 'works';
  if (_lastActivity !== asked._lastActivity) return 'moved';
  return _stuckPrimero && _stuckPrimero === _lastActivity ? 'hangs' : 'suspect';
}
