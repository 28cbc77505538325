// Which done lines are on disk. A read that failed never means "not there".
import { attemptAsync } from '../../base/answer.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import { readOwnHistory } from '../../conversations/record/own-history.ts';

const MANAGER = 'zuv|';

/** The main process answers 5000 keys at most. */
const KEYS_AT_ONCE = 2000;

/** Which of these keys a stored message carries. Rejects, or answers `ok` false, when nothing could be read. */
export type LinesOnDisk = (keys: string[]) => Promise<{ ok: boolean; lines: string[] }>;

/** Which of the manager's lines are on disk. It looks at what was written, never at the history in memory. */
export function zuvLineasGuardadas(
  storage: KeyValueStorage,
  keys: readonly string[],
): { ok: boolean; lineas: string[] } {
  try {
    const history = readOwnHistory(storage, 'zuvHistory');
    if (!history) return { ok: false, lineas: [] };
    const stored = new Set(history.map(({ appRk }) => appRk));
    return { ok: true, lineas: keys.filter((key) => key && stored.has(key)) };
  } catch {
    return { ok: false, lineas: [] };
  }
}

export interface FoundLines {
  lines: ReadonlySet<string>;
  /** Everything could be read: what is missing here is not on disk. */
  isWhole: boolean;
}

export async function findLines(
  keys: readonly string[],
  { storage, convLinesOnDisk }: { storage: KeyValueStorage; convLinesOnDisk: LinesOnDisk },
): Promise<FoundLines> {
  const lines = new Set<string>();
  let isWhole = true;
  function take(ok: boolean, found: readonly string[]): void {
    isWhole &&= ok;
    if (ok) for (const line of found) lines.add(line);
  }

  const ofManager = keys.filter((key) => key.startsWith(MANAGER));
  if (ofManager.length > 0) {
    const { ok, lineas } = zuvLineasGuardadas(storage, ofManager);
    take(ok, lineas);
  }
  const ofAgents = keys.filter((key) => !key.startsWith(MANAGER));
  for (let at = 0; at < ofAgents.length; at += KEYS_AT_ONCE) {
    const answer = await attemptAsync(() => convLinesOnDisk(ofAgents.slice(at, at + KEYS_AT_ONCE)));
    take(Boolean(answer?.ok) && Array.isArray(answer?.lines), answer?.lines ?? []);
  }
  return { lines, isWhole };
}
