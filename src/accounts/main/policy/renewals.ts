// Tells a long task that outlives its credentials from an agent that loses its session in a loop.
import type { Clock } from '../../../base/clock.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { createAgingMap } from '../../aging-map.ts';
import type { Provider } from '../../records.ts';
import { conversationKey } from './agent-key.ts';

export interface Renewals {
  /** Whether the lost session may be renewed now. A yes is recorded, and counts against later ones. */
  renuevaSesion(
    provider: Provider,
    /** 0 when unknown. "devuelta" counts the relays from an account that the service handed back. */
    account: number | string,
    agentKey: string,
    /** The service has no other account to relay to. */
    noAlternative: boolean,
    /** The failed attempt ran actions. */
    progress?: boolean,
    actions?: readonly string[],
    /** True: the credential reached its expiry. "cred": one that had never been refused died. */
    expired?: boolean | 'cred',
  ): boolean;
}

interface Renewal {
  at: number;
  broughtNewWork: boolean;
  /** A true expiry in a task that moves on, which counts against no cap. */
  free: boolean;
  actions: readonly string[];
}

const REMEMBERED_MS = 2 * HOUR;
const QUICK_MS = 2 * MINUTE;
const RECENT_MS = 10 * MINUTE;
const BURST_MS = 30 * MINUTE;
const COUNTED_MAX = 12;
const IDLE_MAX = 6;
const BURST_MAX = 3;

export function createRenewals(clock: Clock): Renewals {
  const _renovacionesDeSesion = createAgingMap<Renewal[]>(clock, () => REMEMBERED_MS);

  return {
    renuevaSesion(provider, account, agentKey, noAlternative, progress = false, actions = [], expired = false) {
      const now = clock.now();
      const youngerThan = (ms: number, renewals: Renewal[]) => renewals.filter(({ at }) => now - at < ms);
      const key = `${provider}:${account || '?'}:${conversationKey(agentKey)}`;
      const history = youngerThan(REMEMBERED_MS, _renovacionesDeSesion.get(key) ?? []);
      const counted = history.filter(({ free }) => !free);

      const work = progress ? [...actions] : [];
      const isNewWork = work.some((text) => !history.some((earlier) => earlier.actions.includes(text)));
      const isQuick = youngerThan(QUICK_MS, history).length > 0;
      const isRecent = youngerThan(RECENT_MS, history).length > 0;

      const free = !!expired && isNewWork && !isQuick && (noAlternative || !isRecent);
      const withinCaps =
        counted.length < COUNTED_MAX &&
        (isNewWork || counted.filter(({ broughtNewWork }) => !broughtNewWork).length < IDLE_MAX) &&
        (!isRecent || (noAlternative && (isNewWork || youngerThan(BURST_MS, counted).length < BURST_MAX)));
      if (!free && !withinCaps) return false;

      _renovacionesDeSesion.set(key, [...history, { at: now, broughtNewWork: isNewWork, free, actions: work }]);
      return true;
    },
  };
}
