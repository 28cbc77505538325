// A waiting turn enters anyway after a while, so that a hard cap never turns into a hang.
import { waits } from '../../waits.ts';
import { CRITICAL, NORMAL, type PressureLevel } from './levels.ts';

/** The turn that has waited longest among those of its priority: nobody enters by time before an older one. */
export interface Eldest {
  isPersons: boolean;
  /** Milliseconds at any level but the critical one. */
  waited: number;
}

export interface Moment {
  level: PressureLevel;
  /** One turn at a time in the whole application: with room for one agent, three panels must not all get in. */
  earlyEntryIsFree: boolean;
  /** Milliseconds since the last long wait of this priority ended so. */
  sinceLast: number;
}

/** How the turn may enter without a slot; null while it may not. */
export function escapeOf({ isPersons, waited }: Eldest, moment: Moment): 'early' | 'late' | null {
  const { level, earlyEntryIsFree, sinceLast } = moment;
  if (level === CRITICAL) return null;
  if (isPersons && earlyEntryIsFree && waited >= waits.earlyEntry) return 'early';
  // When memory is short, it is read again before the next one: twenty agents at once would use up what is left.
  const isNextsTurn = level === NORMAL || sinceLast >= waits.raisedLevelLife;
  return waited >= waits.CLI_ESPERA_MAX_MS && isNextsTurn ? 'late' : null;
}
