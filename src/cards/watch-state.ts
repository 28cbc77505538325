// What the watchdog remembers while the page lives. What must outlive it stands on the cards.
import type { KanbanCard } from '../board/records.ts';

export interface PingRecord {
  /** What was spent of the current budget. */
  count: number;
  /** The earliest time of the next action. */
  after: number;
}

export interface WatchState {
  /** These go by card id. */
  kbPingState: Map<string, PingRecord>;
  /** Since when the card cannot be moved on. */
  _kbBlockedSince: Map<string, number>;
  /** Ticks in a row in which its panel was still loading its chat. */
  _kbHydWait: Map<string, number>;
  /** Since when it waits for the workspace of its agent, and whether the user knows. */
  _kbEsperaWs: Map<string, number>;
  _kbEsperaAviso: Set<string>;

  /** By workspace id: when it may be built again, and how often that was tried. */
  _kbEsperaIntento: Map<string, { proximo: number; veces: number }>;
  _kbAutoOpened: Set<string>;

  /** The manager's cards share one budget. 0: the group has not been seen yet. */
  _kbZuvPingCount: number;
  _kbZuvPingAfter: number;
  /** The manager's turn that the group's last push has started. */
  _kbZuvRunReqId: string | null;
  /** When each of them was last chosen. */
  _kbZuvEmpuje: Map<string, number>;
}

export const createWatchState = (): WatchState => ({
  kbPingState: new Map(),
  _kbBlockedSince: new Map(),
  _kbHydWait: new Map(),
  _kbEsperaWs: new Map(),
  _kbEsperaAviso: new Set(),
  _kbEsperaIntento: new Map(),
  _kbAutoOpened: new Set(),
  _kbZuvPingCount: 0,
  _kbZuvPingAfter: 0,
  _kbZuvRunReqId: null,
  _kbZuvEmpuje: new Map(),
});

/** Work can happen on it again. */
export const kbUnblocked = (state: WatchState, { id }: KanbanCard) => void state._kbBlockedSince.delete(id);

export function forgetWaits(state: WatchState, { id }: KanbanCard): void {
  state._kbEsperaWs.delete(id);
  state._kbEsperaAviso.delete(id);
}

/** The manager's cards begin anew with what they may spend. */
export function kbResetZuvNudge(state: WatchState): void {
  Object.assign(state, { _kbZuvPingCount: 0, _kbZuvPingAfter: 0, _kbZuvRunReqId: null });
}

/** Page storage keeps the rests of the manager's cards across a restart. */
export const GROUP_RESTS = { count: 'zuvKbRestCount', after: 'zuvKbRestAfter' } as const;
