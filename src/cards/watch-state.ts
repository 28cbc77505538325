// What the watchdog remembers while the page lives. What must outlive it stands on the cards. Its times are its own: they
// count neither a night of sleep nor a change of the clock.
import { type KeyValueStorage, writeStored } from '../base/storage.ts';
import type { KanbanCard } from '../board/records.ts';

export interface WatchState {
  /** The earliest time of the next action on a card. This and the next four go by card id. */
  kbPingState: Map<string, number>;
  /** Since when the card cannot be moved on. */
  _kbBlockedSince: Map<string, number>;
  /** Ticks in a row in which the chat of its agent was not there, or still loading. */
  _kbHydWait: Map<string, number>;
  /** Since when it waits for the workspace of its agent, and whether the user knows. */
  _kbEsperaWs: Map<string, number>;
  _kbEsperaAviso: Set<string>;

  /**
   * When a workspace may be built again, and how often that was tried, by its id. Forgotten when the agent of a waiting
   * card comes.
   */
  _kbEsperaIntento: Map<string, { proximo: number; veces: number }>;
  /** Until when a workspace is not built again, whatever comes. */
  _kbAutoOpened: Map<string, number>;

  /** How often the manager's cards, which share one budget, were pushed since their last rest. */
  _kbZuvPingCount: number;
  /** When the next push may come. 0: these cards have not been seen yet. */
  _kbZuvPingAfter: number;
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
  _kbAutoOpened: new Map(),
  _kbZuvPingCount: 0,
  _kbZuvPingAfter: 0,
  _kbZuvEmpuje: new Map(),
});

/** Notes that work can happen on the card again. */
export const kbUnblocked = (state: WatchState, { id }: KanbanCard) => void state._kbBlockedSince.delete(id);

/** Forgets how long the card has waited for the workspace or the panel of its agent. */
export function forgetWaits(state: WatchState, { id }: KanbanCard): void {
  state._kbHydWait.delete(id);
  state._kbEsperaWs.delete(id);
  state._kbEsperaAviso.delete(id);
}

/** Forgets all about a card that is at rest or begins anew: old clocks say nothing of a later run. */
export function forgetCard(state: WatchState, card: KanbanCard): void {
  state.kbPingState.delete(card.id);
  kbUnblocked(state, card);
  forgetWaits(state, card);
}

/** Gives the manager's cards anew what they may spend together. */
export function kbResetZuvNudge(state: WatchState): void {
  Object.assign(state, { _kbZuvPingCount: 0, _kbZuvPingAfter: 0 });
}

/** Where page storage keeps the rests of the manager's cards across a restart. */
export const GROUP_RESTS = { count: 'zuvKbRestCount', after: 'zuvKbRestAfter' } as const;

/** Ends the rests of the manager's cards: one of them was played or is done, or all have gone to the user. */
export function renewGroup(state: WatchState, storage: KeyValueStorage): void {
  kbResetZuvNudge(state);
  for (const key of Object.values(GROUP_RESTS)) writeStored(storage, key, '0');
}
