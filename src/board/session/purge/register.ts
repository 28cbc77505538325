// Which cards were purged: for a year, no undo step and no old copy of the board may bring one back.
import { attempt } from '../../../base/answer.ts';
import { DAY } from '../../../base/durations.ts';
import { parseJson, recordOf } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { cardIds } from '../../document.ts';
import type { SessionCore } from '../ports.ts';

const KEY = 'kanbanPurgadas';
const KEPT_FOR = 365 * DAY;
const RECENT = 7 * DAY;
const MOST_RECENT = 20_000;
const MOST_OLDER = 2_000;

type Entry = [id: string, purgedAt: number];

/** Sorts by time, and by id where the times are the same, so that every page writes the same text. */
const oldestFirst = ([a, before]: Entry, [b, after]: Entry) => before - after || (a < b ? -1 : 1);

export function createRegister({ clock, live, state, storage }: SessionCore) {
  function isCurrent(entry: [string, unknown]): entry is Entry {
    return Number.isFinite(entry[1]) && Number(entry[1]) > clock.now() - KEPT_FOR;
  }

  const entriesOf = (stored: unknown) => Object.entries(recordOf(stored)).filter(isCurrent);

  function register(): Map<string, number> {
    state._kbPurgadas ??= new Map(entriesOf(parseJson(readStored(storage, KEY))));
    for (const [id, purgedAt] of entriesOf(live.KB.purgadas)) {
      // Two pages may each have purged the card: unless the same time counts for both, each writes its own for ever.
      if (purgedAt < (state._kbPurgadas.get(id) ?? Infinity)) state._kbPurgadas.set(id, purgedAt);
    }
    return state._kbPurgadas;
  }

  function prune(): void {
    const alive = new Set(cardIds(live.KB));
    const entries = [...register()].filter((entry) => isCurrent(entry) && !alive.has(entry[0])).sort(oldestFirst);
    const isRecent = ([, purgedAt]: Entry) => purgedAt > clock.now() - RECENT;
    const older = entries.filter((entry) => !isRecent(entry)).slice(-MOST_OLDER);
    const kept = [...older, ...entries.filter(isRecent).slice(-MOST_RECENT)];
    state._kbPurgadas = new Map(kept);
    if (kept.length > 0) live.KB.purgadas = Object.fromEntries(kept);
    else delete live.KB.purgadas;
  }

  const kbConservaPurgadas = () => void attempt(prune);

  return {
    kbPurgadas: (): ReadonlyMap<string, number> => register(),
    kbConservaPurgadas,
    /** Notes purged cards. One that was purged before keeps its first date. */
    kbApuntaPurgadas(ids: Iterable<string>): void {
      const known = register();
      for (const id of ids) if (!known.has(id)) known.set(id, clock.now());
      kbConservaPurgadas();
      writeStored(storage, KEY, JSON.stringify(live.KB.purgadas ?? {}));
    },
  };
}
