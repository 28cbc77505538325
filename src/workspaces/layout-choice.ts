// The layout lives twice: in a document on disk and in page storage, its cache. One of them wins whole; two layouts
// are never merged here. `zuvUiRev`, `zuvUiDoc` and `zuvUiHash` say which disk document the cache mirrors.
import { attempt } from '../base/answer.ts';
import { isRecord, parseJsonList, textEntries } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';

/** The texts of a layout by their keys, also those that this version does not know. */
type Keys = Record<string, string>;

interface Layout {
  keys: Keys;
  docId: string | null;
}

interface DiskLayout extends Layout {
  gen: number;
  /** The generation, a colon and the hash: what `zuvUiHash` holds once these bytes were confirmed to the page. */
  mark: string | null;
}

interface Mirror {
  /** The generation of the cache. NaN for a damaged value: it compares with nothing, so the cache cannot win on it. */
  gen: number;
  /** Whether the cache belongs to the document of another data root. */
  foreign: boolean;
}

function layoutOf(document: unknown): Layout | undefined {
  if (!isRecord(document) || !isRecord(document.keys)) return undefined;
  const { keys, docId } = document;
  return { keys: Object.fromEntries(textEntries(keys)), docId: typeof docId === 'string' && docId ? docId : null };
}

function mirrorOf(storage: KeyValueStorage, disk: DiskLayout): Mirror {
  const docId = readStored(storage, 'zuvUiDoc');
  const foreign = Boolean(docId && disk.docId && docId !== disk.docId);
  return { foreign, gen: foreign ? 0 : Number(readStored(storage, 'zuvUiRev')) };
}

function cacheWins(storage: KeyValueStorage, disk: DiskLayout, mirror: Mirror): boolean {
  const list = parseJsonList(readStored(storage, 'workspaces'));
  if (!list?.every((entry) => isRecord(entry) && typeof entry.id === 'string')) return false;
  const confirmed = disk.mark !== null && readStored(storage, 'zuvUiHash') === disk.mark;
  return disk.gen < mirror.gen || (disk.gen === mirror.gen && confirmed);
}

/** Makes the layout the chosen one, with its paths under the current root. */
function choose(state: StartState, { keys, docId }: Layout): Keys {
  const chosen = Object.fromEntries(Object.entries(keys).map(([key, text]) => [key, state._zuvRebase?.(text) ?? text]));
  state._kbUiElegida = chosen;
  state._kbUiDocElegido = docId;
  return chosen;
}

function keepCache(storage: KeyValueStorage, state: StartState, disk: DiskLayout, mirror: Mirror): void {
  const keys: Keys = {};
  let ahead = disk.gen < mirror.gen;
  for (const key of new Set([...Object.keys(disk.keys), 'activeWorkspace'])) {
    const [cached, onDisk] = [readStored(storage, key), disk.keys[key]];
    if (cached !== null) {
      keys[key] = cached;
      ahead ||= onDisk !== undefined && cached !== onDisk;
    } else if (onDisk !== undefined) {
      keys[key] = onDisk;
      Object.assign(state._kbUiRelleno, { [key]: onDisk });
      writeStored(storage, key, onDisk);
    }
  }

  const list = keys.workspaces ?? '';
  // A full storage may have refused the rebased list: then it is carried in memory.
  const holdsOldPaths = (state._zuvRebase?.(list) ?? list) !== list;
  state._kbUiMigrar = ahead || holdsOldPaths;
  state._kbUiElegidaEnDisco = !state._kbUiMigrar;
  if (holdsOldPaths) choose(state, { keys, docId: disk.docId });
  else if (!ahead) choose(state, disk);
}

/** Replaces all cached texts or none. It is undone backwards, so that each old value finds the room it had. */
function replaceCache(storage: KeyValueStorage, keys: Keys): boolean {
  const undo: [string, string | null][] = [];
  for (const key of new Set([...Object.keys(keys), 'activeWorkspace'])) {
    const before = readStored(storage, key);
    if (!writeStored(storage, key, keys[key] ?? null)) {
      for (const [written, value] of undo.reverse()) writeStored(storage, written, value);
      return false;
    }
    undo.push([key, before]);
  }
  return true;
}

function takeDisk(storage: KeyValueStorage, state: StartState, disk: DiskLayout, mirror: Mirror): void {
  const keys = choose(state, disk);
  const rebased = Object.keys(keys).some((key) => keys[key] !== disk.keys[key]);
  state._kbUiElegidaEnDisco = !rebased;
  state._kbUiMigrar = rebased;

  const workspaces = readStored(storage, 'workspaces') ?? '';
  if (workspaces !== keys.workspaces && parseJsonList(workspaces)?.length) {
    state._kbUiDescartada = {
      _zuvUi: true,
      docId: readStored(storage, 'zuvUiDoc') || null,
      keys: { workspaces, activeWorkspace: readStored(storage, 'activeWorkspace') ?? '' },
    };
  }

  if (!replaceCache(storage, keys)) return;
  if (disk.mark) storage.setItem('zuvUiHash', disk.mark);
  if (disk.gen > mirror.gen || mirror.foreign) storage.setItem('zuvUiRev', String(disk.gen));
  if (disk.docId) storage.setItem('zuvUiDoc', disk.docId);
}

export function restauraDisposicionDelDisco({ api, storage }: StartContext, state: StartState): void {
  const read: unknown = attempt(() => api.uiLoadSync());
  const answer = isRecord(read) ? read : {};
  const layout = layoutOf(answer.value);
  const hasCache = Boolean(readStored(storage, 'workspaces'));

  if (!answer.ok) {
    state._kbUiLecturaFallida = true;
    if (answer.pending) state._kbUiMigrar = hasCache;
    // The copy that could be read is better than an empty new workspace.
    else if (answer.readOnly && layout && !hasCache) choose(state, layout);
    return;
  }
  if (answer.value && !layout) return;
  if (layout?.keys.workspaces === undefined) {
    state._kbUiMigrar = hasCache;
    return;
  }

  const gen = Number(answer.gen ?? 0);
  const disk = { ...layout, gen, mark: typeof answer.hash === 'string' ? `${gen}:${answer.hash}` : null };
  const mirror = mirrorOf(storage, disk);
  if (cacheWins(storage, disk, mirror)) keepCache(storage, state, disk, mirror);
  else takeDisk(storage, state, disk, mirror);
}
