import { DAY } from '../base/durations.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { readStored } from '../base/storage.ts';
import type { WorkspaceTombstones } from './records.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';

const KEPT_FOR_MS = 365 * DAY;

/** The cached tombstones, this page's own deletions and those of `extra`, a record or its JSON text. */
export function gatherTombstones(
  { storage, clock }: Pick<StartContext, 'storage' | 'clock'>,
  state: StartState,
  extra?: WorkspaceTombstones | string | null,
): WorkspaceTombstones {
  const times = new Map<string, number>();
  function add(source: unknown): void {
    const record = typeof source === 'string' ? parseJson(source) : source;
    for (const [id, time] of isRecord(record) ? Object.entries(record) : []) {
      if (typeof time === 'number' && Number.isFinite(time)) times.set(id, Math.max(time, times.get(id) ?? time));
    }
  }

  add(readStored(storage, 'wsBorrados'));
  // Not the current time: sending the layout again must not change its bytes.
  for (const id of state._wsBorradosSesion) if (!times.has(id)) times.set(id, state.loadedAt);
  add(extra);
  const oldest = clock.now() - KEPT_FOR_MS;
  return Object.fromEntries([...times].filter(([, time]) => time >= oldest));
}
