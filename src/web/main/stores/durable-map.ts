// Texts by their keys, each change on disk before anything goes on. The whole map lies in one file, what has changed
// since in a log beside it.
import { join } from 'node:path';
import { isRecord, parseJson, textEntries } from '../../../base/json.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { applyChange, isStorageChange, lineOfChange, replayLog } from '../../../base/main/storage-log.ts';
import { replaceDurably } from '../../../base/main/write.ts';
import { createQueue } from '../../../base/queue.ts';
import { GiB, MiB } from '../../../base/sizes.ts';
import type { StorageChange } from '../../../base/storage.ts';
import { createLog } from '../durable-file.ts';
import { ensurePrivateFolder } from '../private-folder.ts';

type Entry = [key: string, value: string];

export interface DurableMap {
  /** True when some of it could not be read. That is kept beside it, and the rest counts. */
  readonly isDamaged: boolean;
  get(key: string): string | undefined;
  entries(): Entry[];
  /** Makes a change. When it rejects, nothing has changed. */
  change(change: StorageChange): Promise<void>;
}

/** The file of the map, and the one of what has changed since it was written. */
export const STATE_FILES = ['durable-state.json', 'durable-state.log'] as const;

const KEY_LENGTH_MAX = 8192;
const SLACK = MiB;

/** The JSON of a map, behind the given fields. With a key "__proto__" a plain record would lose its value. */
export function* piecesOf(entries: Iterable<Entry>, fields = '"format":1'): Iterable<string> {
  let before = `{${fields},"state":{`;
  for (const entry of entries) {
    yield before + entry.map((text) => JSON.stringify(text)).join(':');
    before = ',';
  }
  yield before === ',' ? '}}' : `${before}}}`;
}

/** Reads the file of a map. Nothing when there is none, or none that can be read. */
function readMap(file: string, whole: Buffer | null): Entry[] | undefined {
  const stored = parseJson(whole?.toString());
  const { format, state } = isRecord(stored) ? stored : {};
  // A later version wrote this, and goes on with it one day.
  if (typeof format === 'number' && format !== 1) throw new Error(`Unknown storage checkpoint: ${file}`);
  return format === 1 && isRecord(state) ? textEntries(state) : undefined;
}

/** Reads what the files in a folder tell. They stay as they are. */
export function readDurableMap(fs: FileSystem, folder: string) {
  const [file, logFile] = STATE_FILES.map((name) => join(folder, name)) as [string, string];
  const whole = readFileBufStrict(fs, file, GiB);
  const stored = readMap(file, whole);
  const logged = replayLog(readFileBufStrict(fs, logFile, GiB) ?? Buffer.alloc(0), new Map(stored));
  return {
    items: logged.items,
    /** The size of the map's file; undefined without one that can be read. */
    mapSize: stored && whole?.length,
    isMapDamaged: !stored && Boolean(whole?.length),
    logSize: logged.size,
    isLogDamaged: logged.isDamaged,
  };
}

export function openDurableMap(services: Pick<Services, 'fs' | 'clock' | 'platform'>, folder: string): DurableMap {
  const { fs, clock } = services;
  ensurePrivateFolder(fs, folder);
  const [file, logFile] = STATE_FILES.map((name) => join(folder, name)) as [string, string];
  const place = placeNow();
  const inTurn = createQueue();

  function placeNow(): string {
    const { dev, ino } = fs.lstatSync(folder);
    return `${dev}:${ino}`;
  }

  function checkPlace(): void {
    if (placeNow() !== place) throw new Error('Storage directory changed');
  }

  const setAside = (path: string) => fs.renameSync(path, `${path}.damaged-${clock.now()}`);

  const { items, mapSize, isMapDamaged, logSize, ...found } = readDurableMap(fs, folder);
  if (isMapDamaged) setAside(file);
  let { isLogDamaged } = found;
  const log = createLog(services, logFile, logSize);
  /** How long the log may grow. Without a map, or behind damage, the next change makes a new one. */
  let longestLog = mapSize !== undefined && !isLogDamaged ? mapSize + SLACK : 0;

  /**
   * Writes everything into the one file. The log says nothing new then, so a death in between loses and doubles
   * nothing.
   */
  async function fold(): Promise<void> {
    if (log.size() <= longestLog) return;
    checkPlace();
    longestLog = SLACK + (await replaceDurably(services, file, piecesOf(items)));
    if (isLogDamaged) setAside(logFile);
    else await fs.promises.rm(logFile, { force: true });
    log.replaced(0);
    isLogDamaged = false;
  }

  async function carryOut(change: StorageChange): Promise<void> {
    if (!isStorageChange(change)) throw new Error('Invalid storage value');
    const [key, value] = change;
    if (key !== undefined && key.length > KEY_LENGTH_MAX) throw new Error('Invalid storage key');
    const isNews = key === undefined ? items.size > 0 : items.get(key) !== value;
    if (!isNews) return;
    checkPlace();
    await log.append(lineOfChange(change));
    applyChange(items, change);
    // Nobody waits for this, and while it fails the log goes on.
    if (log.size() > longestLog) void inTurn(fold).catch(() => {});
  }

  return {
    isDamaged: isMapDamaged || isLogDamaged,
    get: (key) => items.get(key),
    entries: () => [...items],
    change: (change) => inTurn(() => carryOut(change)),
  };
}
