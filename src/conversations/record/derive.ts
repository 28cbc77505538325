// What a save reads from a history: the chat's title, time, summary, error and state.
import { textOf } from '../../base/json.ts';
import { shortened } from '../../base/prose.ts';
import { errorIn } from '../index-entry.ts';
import { dispText, isAnswer } from '../message-kinds.ts';
import type { ChatMessage, ConversationState } from '../records.ts';

/** After how many outside cuts in a row the overview shows them. */
export const CORTES_VISIBLES = 4;

export const AUTOMATIC_TITLE_MAX = 60;

const NOTE_MAX = 120;
const LATEST_DATE = 8_640_000_000_000_000;

/** The title that a chat gets by itself: the beginning of the user's first message. Empty when that has no text. */
export function automaticTitle(history: readonly ChatMessage[]): string {
  const first = history.find(({ role }) => role === 'user');
  return first ? shortened(dispText(first), AUTOMATIC_TITLE_MAX) : '';
}

/** The time of the chat's last activity, for a save that no new message has caused, and that must not look like one. */
export function lastActivity(history: readonly ChatMessage[], updatedAt: number, now: number): number {
  let latest = Number.isFinite(updatedAt) && updatedAt > 0 && updatedAt <= LATEST_DATE ? updatedAt : 0;
  for (const { _system, ts } of history) {
    if (!_system && typeof ts === 'number' && ts > latest && ts <= now) latest = ts;
  }
  return latest || now;
}

/** The answer that has the chat's newest line, if it has one. */
export function newestAnswer(history: readonly ChatMessage[]): ChatMessage | undefined {
  // The hidden copies of what was delivered follow the answer itself.
  return history.findLast((message) => isAnswer(message) && !message._lineaRevisar && !message._deliveryChunk);
}

export function newestLine(history: readonly ChatMessage[]): { summary: string; rk: string } {
  const answer = newestAnswer(history);
  return { summary: textOf(answer?.appSummary), rk: textOf(answer?.appRk) };
}

export interface Trouble {
  /** The stored error, also while it is being retried: a restart then finds one that can be resumed. */
  storedError: string;
  liveError: string;
  reintentando: string;
}

export function troubleOf(history: readonly ChatMessage[]): Trouble {
  const answer = history.findLast(isAnswer);
  const content = textOf(answer?.content);
  const storedError = errorIn(content);
  const keepsBeingCut = answer?._hidden && (answer._reintento ?? 0) >= CORTES_VISIBLES;
  return {
    storedError,
    liveError: answer?._retried ? '' : storedError,
    reintentando: keepsBeingCut ? content.trim().replace(/^↻\s*/, '').slice(0, NOTE_MAX) : '',
  };
}

interface TurnEnd {
  _stoppedUnfinished?: boolean;
  _waitingTokens?: boolean;
}

export function stateOf(turn: TurnEnd, error: string): ConversationState {
  if (turn._stoppedUnfinished) return 'stopped';
  if (turn._waitingTokens) return 'waiting';
  return error ? 'errored' : 'clear';
}
