// What the accounts web service tells of each account's use, and what follows for one house.
import { type Fields, isRecord, recordOf, recordsOf, textOf } from '../../../../base/json.ts';
import { isUsableAccount } from '../../../listing.ts';
import type { ModelId, SubscriptionAccount } from '../../../records.ts';

/** Times are seconds on the server's clock, percents as they came. */
export interface Reading {
  windows: { kind: string; used: number | null; resetAt: number }[];
  readAt: number;
  /** When the last accepted reading was made; later than `readAt` when windows were carried over from an older one. */
  sourceAt: number;
}

export interface WebAccount extends SubscriptionAccount {
  /** The user's own order. */
  order: number;
}

/** Until when an account is spent, and by which answer: of two, the later one holds. */
export interface Spent {
  until: number;
  arrival: number;
}

export interface WebBase {
  accounts: WebAccount[];
  readings: Map<number, Reading>;
  spent: Map<number, Spent>;
}

export interface WebUse {
  session: number | null;
  weekly: number | null;
  available: true;
  usedPercent: number;
  cuenta: number;
}

/** The age in seconds at which a reading gives no number any more. */
const VIEJO_S = 1_800;
const NUMBER = /^\s*-?\d+(?:\.\d+)?\s*$/;

export function numberIn(value: unknown): number | null {
  const number = typeof value === 'string' && NUMBER.test(value) ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

function readingIn(value: unknown): Reading | null {
  if (!isRecord(value)) return null;
  const windows = recordsOf(value.windows).map(({ kind, used_pct, reset_at }) => ({
    kind: textOf(kind),
    used: numberIn(used_pct),
    resetAt: numberIn(reset_at) ?? 0,
  }));
  const readAt = numberIn(value.read_at) ?? 0;
  return { windows, readAt, sourceAt: numberIn(value.fuente_at) ?? readAt };
}

const isBar = ({ kind }: { kind: string }) => kind === 'session' || kind === 'week';

/** The newer reading. One that brought no bars keeps the old bars, with their own age. */
function masNueva(old: Reading | undefined, value: unknown): Reading | null {
  const fresh = readingIn(value);
  if (!fresh || !old) return fresh ?? old ?? null;
  if (fresh.sourceAt <= old.sourceAt) return old;
  const isPartial = recordOf(value).parcial && !fresh.windows.some(isBar) && old.windows.some(isBar);
  if (!isPartial) return fresh;
  const windows = [...old.windows.filter(isBar), ...fresh.windows];
  return { windows, readAt: old.readAt, sourceAt: fresh.sourceAt };
}

function noteReading(base: WebBase, id: number, value: unknown): void {
  const reading = masNueva(base.readings.get(id), value);
  if (reading) base.readings.set(id, reading);
}

const idOf = ({ id }: Fields) => Math.max(0, numberIn(id) ?? 0);

export function takeList(base: WebBase, list: unknown, arrival: number): void {
  const known = recordsOf(list).filter((one) => idOf(one) > 0 && typeof one.provider === 'string');
  base.accounts = known.map((one) => ({
    id: idOf(one),
    provider: textOf(one.provider),
    status: textOf(one.status),
    paused: one.paused === true || one.paused === 1 || one.paused === '1',
    order: numberIn(one.orden) ?? Number.POSITIVE_INFINITY,
  }));
  for (const one of known) {
    noteReading(base, idOf(one), one.usage);
    base.spent.set(idOf(one), { until: numberIn(one.cupo_hasta) ?? 0, arrival });
  }
}

export function takeUsage(base: WebBase, list: unknown, arrival: number): void {
  for (const one of recordsOf(list)) {
    const id = idOf(one);
    if (id === 0) continue;
    if (isRecord(one.usage)) noteReading(base, id, one.usage);
    if ('cupo_hasta' in one) base.spent.set(id, { until: numberIn(one.cupo_hasta) ?? 0, arrival });
  }
}

function highest({ windows, readAt }: Reading, kind: string, now: number): number | null {
  // A window that has begun anew since the reading holds its percent no longer.
  const isPast = (resetAt: number) => resetAt > 0 && resetAt <= now && resetAt > readAt;
  const used = windows.flatMap((one) =>
    one.kind === kind && one.used !== null && !isPast(one.resetAt) ? [one.used] : [],
  );
  return used.length > 0 ? Math.round(Math.max(...used)) : null;
}

export interface Question {
  provider: string;
  model: ModelId;
  /** Seconds on the server's clock. */
  now: number;
  /** Whether the engine would pass over that account for this model. */
  isExcluded(account: number): boolean;
}

/** The use of the account that the engine would really take. Undefined when the house has none, null for no number. */
export function useOfHouse(base: WebBase, { provider, now, isExcluded }: Question): WebUse | null | undefined {
  const own = base.accounts.filter((account) => account.provider === provider);
  if (own.length === 0) return undefined;
  const usable = own
    .filter((account) => isUsableAccount(account) && !isExcluded(account.id))
    .sort((one, other) => (one.order === other.order ? one.id - other.id : one.order - other.order));
  const chosen = usable.find(({ id }) => (base.spent.get(id)?.until ?? 0) <= now) ?? usable[0];
  const reading = chosen && base.readings.get(chosen.id);
  if (!reading || now - reading.readAt >= VIEJO_S) return null;
  const [session, weekly] = [highest(reading, 'session', now), highest(reading, 'week', now)];
  if (session === null && weekly === null) return null;
  const usedPercent = Math.min(100, Math.max(0, session ?? 0, weekly ?? 0));
  return { session, weekly, available: true, usedPercent, cuenta: chosen.id };
}
