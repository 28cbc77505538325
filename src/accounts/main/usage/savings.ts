// The running totals of what sending a window of each conversation saved against sending it whole.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { numberOf, parseJson, recordOf } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { dataRoot, zuvPaths } from '../../../workspaces/main/index.ts';
import type { TokenSavings } from '../../records.ts';

/** Totals counted under another rule never mix with the current ones. */
const SAVINGS_VERSION = 2;

interface Totals {
  wouldTokens: number;
  sentTokens: number;
  updatedAt?: number;
}

const countOf = (value: unknown) => Math.max(0, numberOf(value));

const fileIn = (folder: string) => join(folder, 'token-savings.json');

export function createSavings({ services: { fs, clock }, profile }: MainContext) {
  /** The totals by folder. Null for a file that could not be read: it is not written in this run, and so survives. */
  const stores = new Map<string, Totals | null>();

  /**
   * The folder of the totals. Only the profile's is made here: a root that was renamed or unmounted must not come back
   * as an empty one.
   */
  function currentFolder(): string {
    const { data } = zuvPaths(dataRoot.zuvRootPath ?? profile);
    if (!dataRoot.zuvRootPath) attempt(() => fs.mkdirSync(data));
    return data;
  }

  function write(folder: string, totals: Totals): Totals {
    writeCache(fs, fileIn(folder), { version: SAVINGS_VERSION, ...totals });
    return totals;
  }

  function read(folder: string): Totals | null {
    const found = readFileBounded(fs, fileIn(folder), 8 * MiB);
    if (!found.ok && found.reason !== 'enoent') return null;
    // An empty file is what a power cut leaves of a write, and holds no totals to protect.
    const stored = found.ok && found.size > 0 ? parseJson(found.text) : {};
    if (stored === undefined) return null;
    const { version, wouldTokens, sentTokens } = recordOf(stored);
    if (version !== SAVINGS_VERSION) return write(folder, { wouldTokens: 0, sentTokens: 0 });
    return { wouldTokens: countOf(wouldTokens), sentTokens: countOf(sentTokens) };
  }

  /** The folder's totals. One that is away says nothing about its file, and is asked again the next time. */
  function loadSavingsStore(folder: string): Totals | null {
    if (!stores.has(folder) && fs.existsSync(folder)) stores.set(folder, read(folder));
    return stores.get(folder) ?? null;
  }

  return {
    figure(): TokenSavings {
      const totals = loadSavingsStore(currentFolder());
      if (!totals) return { pct: 0 };
      const { wouldTokens, sentTokens } = totals;
      const saved = wouldTokens > 0 ? Math.round((1 - sentTokens / wouldTokens) * 100) : 0;
      return { pct: Math.max(0, Math.min(99, saved)), wouldTokens, sentTokens };
    },
    add(would: number, sent: number): void {
      const folder = currentFolder();
      const totals = loadSavingsStore(folder);
      if (!totals) return;
      totals.wouldTokens += countOf(would);
      totals.sentTokens += countOf(sent);
      totals.updatedAt = clock.now();
      write(folder, totals);
    },
  };
}
