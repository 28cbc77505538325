// The models that the Codex CLI found for its account, read from the cache that it keeps in its home.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { firstText, parseJson, recordOf, recordsOf } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { changeMarkOf } from '../../../base/main/status.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ModelEntry } from '../../records.ts';
import { activeCodexHome, codexHome, userCodexHome } from '../cli-homes.ts';

const FILE_CAP = 8 * MiB;

/** How the cache marks a model that is offered. It lists others too, and older CLIs do not say which. */
const SHOWN = 'list';

const cacheIn = (home: string) => join(home, 'models_cache.json');

function entriesOf(text: string): ModelEntry[] {
  return recordsOf(recordOf(parseJson(text)).models).flatMap((entry) => {
    const id = firstText(entry.id, entry.slug, entry.model);
    if (!id || /review/i.test(id) || (entry.visibility ?? SHOWN) !== SHOWN) return [];
    return { id, name: firstText(entry.display_name, entry.name, entry.id, entry.slug) || undefined };
  });
}

const cacheStatus = (fs: FileSystem, home: string) =>
  attempt(() => fs.statSync(cacheIn(home), { throwIfNoEntry: false }));

/** Remembers the last list that it read: the file also holds each model's instructions, and every run asks. */
function createCacheReader(fs: FileSystem): (home: string) => ModelEntry[] {
  let last = { identity: '', models: [] as ModelEntry[] };
  return (home) => {
    const status = cacheStatus(fs, home);
    if (!status) return [];
    const identity = `${home}|${changeMarkOf(status)}`;
    if (identity === last.identity) return last.models;
    const read = readFileBounded(fs, cacheIn(home), FILE_CAP);
    if (!read.ok) return [];
    last = { identity, models: entriesOf(read.text) };
    return last.models;
  };
}

export function createCodexList({ services: { fs, folders }, profile }: MainContext) {
  const [readLeased, readOwn, readUsers] = [createCacheReader(fs), createCacheReader(fs), createCacheReader(fs)];

  return {
    codexModels(): ModelEntry[] {
      const [active, own] = [activeCodexHome(profile), codexHome(profile)];
      const leased = active === own ? [] : readLeased(active);
      const models = leased.length > 0 ? leased : readOwn(own);
      return models.length > 0 ? models : readUsers(userCodexHome(folders.home));
    },
    /** Whether the active home's cache was written after that time. */
    writtenAfter: (time: number): boolean => (cacheStatus(fs, activeCodexHome(profile))?.mtimeMs ?? 0) > time,
  };
}
