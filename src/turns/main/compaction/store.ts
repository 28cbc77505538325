// The summaries, by conversation id. The file is a cache: what cannot be read of it is made again from the chats.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { numberOf, recordOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ChatThreads } from '../../../conversations/main/ports.ts';
import { dataRoot, zuvPaths } from '../../../workspaces/main/index.ts';

const FILE_CAP = 8 * MiB;

export const SUMMARY_MAX = 16_000;

export interface Summary {
  /** The text, never empty. */
  summary: string;
  /** How many messages, from the first, it covers. */
  summarizedCount: number;
}

export interface CompactionRecord extends Summary {
  version: 1;
  /** `prefixSig` of those messages, as they were when the summary was made. */
  sig: string;
  updatedAt: number;
}

/** The stored summaries. Nothing here throws. A record is replaced, never changed. */
export interface CompactionStore extends ChatThreads<CompactionRecord> {
  get(convId: string): CompactionRecord | undefined;
}

function usableRecord(stored: unknown): CompactionRecord | undefined {
  const fields = recordOf(stored);
  const summary = textOf(fields.summary).slice(0, SUMMARY_MAX);
  const summarizedCount = numberOf(fields.summarizedCount);
  if (!summary || !Number.isInteger(summarizedCount) || summarizedCount < 1) return undefined;
  return { version: 1, summary, summarizedCount, sig: textOf(fields.sig), updatedAt: numberOf(fields.updatedAt) };
}

export function createCompactionStore({ services: { fs }, profile }: MainContext): CompactionStore {
  let records: Map<string, CompactionRecord> | undefined;
  let saveIsDue = false;

  const folder = () => zuvPaths(dataRoot.zuvRootPath ?? profile).data;
  const file = () => join(folder(), 'compactions.json');

  function loadCompactions(): Map<string, CompactionRecord> {
    if (records) return records;
    records = new Map();
    for (const [convId, stored] of Object.entries(recordOf(readJsonBounded(fs, file(), FILE_CAP)))) {
      const record = usableRecord(stored);
      if (record) records.set(convId, record);
    }
    return records;
  }

  /** Saves all summaries after the caller's step, so that deleting a folder of many chats costs one write. */
  function saveCompactions(): void {
    if (saveIsDue) return;
    saveIsDue = true;
    queueMicrotask(() => {
      saveIsDue = false;
      // A root that was renamed or unmounted must not come back as an empty one.
      if (!dataRoot.zuvRootPath) attempt(() => fs.mkdirSync(folder()));
      writeCache(fs, file(), Object.fromEntries(loadCompactions()));
    });
  }

  return {
    get: (convId) => loadCompactions().get(convId),
    take(convId) {
      const record = loadCompactions().get(convId);
      if (loadCompactions().delete(convId)) saveCompactions();
      return record;
    },
    put(convId, record) {
      loadCompactions().set(convId, record);
      saveCompactions();
    },
  };
}
