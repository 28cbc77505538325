/*
 * Compares a profile's page state with a JSON source and, on import, makes the profile hold that
 * source. The source is read and checked before anything is written. An import then takes the
 * profile's lock, saves the old state, sets a desktop's log aside and writes the checkpoint.
 * Whatever the mode, the report comes from reading the profile again, so it tells what is on the
 * disk and not what was meant to be written.
 */
import * as fs from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { messageOf } from '../src/base/answer.ts';
import { systemClock } from '../src/base/clock.ts';
import { isRecord, textEntries } from '../src/base/json.ts';
import { sha256Hex } from '../src/base/main/hash.ts';
import { readFileBufStrict } from '../src/base/main/read.ts';
import { replayLog } from '../src/base/main/storage-log.ts';
import { PRIVATE, replaceDurably, writeFileWhole } from '../src/base/main/write.ts';
import { GiB } from '../src/base/sizes.ts';
import { takeLock } from '../src/shell/main/lock.ts';
import { storageLogOf } from '../src/shell/main/storage.ts';
import { STORAGE_LIMIT } from '../src/shell/wire.ts';
import { ensurePrivateFolder } from '../src/web/main/private-folder.ts';
import { piecesOf, readDurableMap, STATE_FILES } from '../src/web/main/stores/durable-map.ts';

const USAGE = `Gives the profile of a new server the page state of another installation:

  ZUV_IMPORT_PROFILE=/srv/telvano/profile ZUV_IMPORT_SOURCE=state.json ZUV_IMPORT_BACKUP=before.json \\
    npm run import-state -- import

The source is a JSON object of texts, such as "state" in the ZUV-web-state.json of an exported archive. What the profile
held goes to the backup. "verify" in place of "import" only compares the two, and "inspect" also writes the backup. The
last line tells the outcome.`;

const services = { fs, clock: systemClock, platform: process.platform };

type State = Map<string, string>;

function refuse(sentence: string): 1 {
  console.error(sentence);
  return 1;
}

/** No plain record: in one, a key "__proto__" would lose its value. */
const jsonOf = (entries: [string, string][]) =>
  `{${entries.map((entry) => entry.map((text) => JSON.stringify(text)).join(':')).join()}}`;

function readSource(file: string): State {
  const source: unknown = JSON.parse(fs.readFileSync(file, 'utf8'));
  const entries = isRecord(source) ? textEntries(source) : [];
  const size = entries.flat().reduce((sum, { length }) => sum + length, 0);
  // A value that is not a text yields no entry, so the count falls short of the keys and the whole
  // source is refused, not imported in part. The size adds the lengths of keys and values:
  // {"ab":"cde"} counts 5.
  if (!isRecord(source) || entries.length < Object.keys(source).length || size > STORAGE_LIMIT) {
    throw new Error('Invalid durable storage map');
  }
  return new Map(entries);
}

/** Undefined when no server has run on the profile. */
function readServerState(folder: string): State | undefined {
  if (!STATE_FILES.some((name) => fs.existsSync(join(folder, name)))) return undefined;
  const { items, isMapDamaged, isLogDamaged } = readDurableMap(fs, folder);
  // Going on with the items that could still be read would put an incomplete state into the backup
  // or the report.
  if (isMapDamaged || isLogDamaged) throw new Error(`Invalid storage checkpoint: ${folder}`);
  return items;
}

function readState(profile: string): State {
  // A desktop's log is always the newer one.
  const log = readFileBufStrict(fs, storageLogOf(profile), GiB);
  return log ? replayLog(log).items : (readServerState(join(profile, 'web')) ?? new Map());
}

function compare(state: State, source: State) {
  // With {a: 1, b: 2} in the profile and {a: 1, c: 3} in the source, "c" is changed, as a missing
  // key reads as undefined, and "b" is added.
  const changedKeys = [...source.keys()].filter((key) => state.get(key) !== source.get(key));
  const addedKeys = [...state.keys()].filter((key) => !source.has(key));
  const matches = changedKeys.length === 0 && addedKeys.length === 0;
  // Sorted, so that the hash does not depend on the order in which keys were stored. It is taken
  // of the source, which equals the state whenever the hash is reported.
  const sorted = [...source].sort(([one], [other]) => (one < other ? -1 : 1));
  return { keys: state.size, matches, changedKeys, addedKeys, ...(matches && { sha256: sha256Hex(jsonOf(sorted)) }) };
}

/**
 * The caller must hold the profile's lock. A server checkpoint is never replaced: an equal one
 * ends the import here with nothing written, a different one makes it fail.
 */
async function write(profile: string, source: State, backup: string): Promise<void> {
  const folder = join(profile, 'web');
  const existing = readServerState(folder);
  if (existing) {
    if (!compare(existing, source).matches) throw new Error('Existing durable checkpoint differs');
    return;
  }
  // Must come before the log is renamed, since readState would no longer find the desktop's state
  // afterwards.
  writeFileWhole(fs, backup, jsonOf([...readState(profile)]), PRIVATE);
  ensurePrivateFolder(fs, folder);
  const desktop = storageLogOf(profile);
  const older = `${desktop}.older`;
  const wasDesktop = fs.existsSync(desktop);
  // As long as the log has its usual name, readState prefers it and the new checkpoint would stay
  // hidden.
  if (wasDesktop) fs.renameSync(desktop, older);
  try {
    await replaceDurably(services, join(folder, STATE_FILES[0]), piecesOf(source));
  } catch (failure) {
    // Without a new checkpoint the log is still the profile's state, so it gets its name back
    // before the failure is passed on.
    if (wasDesktop) fs.renameSync(older, desktop);
    throw failure;
  }
}

export async function run([mode = '']: string[]): Promise<number> {
  const { ZUV_IMPORT_PROFILE, ZUV_WEB_USER_DATA, ZUV_IMPORT_SOURCE, ZUV_IMPORT_BACKUP = '' } = process.env;
  const profile = ZUV_IMPORT_PROFILE || ZUV_WEB_USER_DATA || '';
  // "verify" needs no backup path because it writes nothing.
  const isComplete = isAbsolute(profile) && ZUV_IMPORT_SOURCE && (mode === 'verify' || ZUV_IMPORT_BACKUP);
  if (!isComplete || !['import', 'verify', 'inspect'].includes(mode)) return refuse(USAGE);
  try {
    const source = readSource(ZUV_IMPORT_SOURCE);
    if (mode === 'inspect') writeFileWhole(fs, ZUV_IMPORT_BACKUP, jsonOf([...readState(profile)]), PRIVATE);
    if (mode === 'import') {
      const release = await takeLock(services, profile, { welcomes: () => false, onSecondLaunch() {} });
      if (!release) return refuse(`Telvano runs in ${profile}: end it first.`);
      // Released after a failure too, or the profile would stay locked while this process lives.
      await write(profile, source, ZUV_IMPORT_BACKUP).finally(release);
    }
    // This can differ even after an import: where the checkpoint already matched, `write` returns
    // early and leaves a desktop's log in place, which then counts.
    const report = compare(readState(profile), source);
    console.log(JSON.stringify(report));
    if (mode !== 'import' || report.matches) return 0;
    return refuse('A desktop has used this profile since: its page state counts, and is unchanged.');
  } catch (failure) {
    return refuse(messageOf(failure));
  }
}
