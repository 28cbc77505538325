// Which workspaces this installation knows. It lies in the profile, so nothing that a folder brings along can say so.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { isRecord, parseJson, recordOf, textOf } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { isAtOrBelow, withoutTrailingSlashes } from '../../../base/paths.ts';
import { MiB } from '../../../base/sizes.ts';
import type { KnownFolders, MainContext } from '../../../bridge/main/context.ts';
import type { MetWorkspace } from '../../channels.ts';
import { dataRoot } from '../root.ts';
import { acceptedInClaude } from './accepted.ts';

/** The data root as a workspace of its own: the manager works there. */
export const ROOT = '';

interface Decisions {
  /**
   * The user's word on each workspace. Those on deleted ones stay: a Ctrl+Z or another computer may bring them back.
   */
  may: Record<string, boolean>;
  /** Where each workspace was when the page last told of it. Those that are gone are left out, and refuse nothing. */
  folders: Record<string, string>;
  /** Whether what is there at the first meeting is the user's own. */
  isOwn?: boolean;
}

type Roots = Record<string, Decisions>;

/** Stands among the ids of roots when some notes were lost: a root without any may then be a stranger's. */
const SOME_LOST = ' ';

/** A record by id that inherits nothing: the ids are a stranger's, who may call a workspace "constructor". */
const byId = <Value>(entries: [string, Value][]): Record<string, Value> =>
  Object.assign(Object.create(null), Object.fromEntries(entries));

const FILE_CAP = 16 * MiB;
export const decisionsFile = (profile: string) => join(profile, 'known-workspaces.json');

function decisionsFrom(stored: unknown): Decisions {
  const { may, folders, isOwn } = recordOf(stored);
  const texts = Object.entries(recordOf(folders)).filter(([, folder]) => textOf(folder));
  return {
    may: byId(Object.entries(recordOf(may)).map(([id, value]) => [id, value === true])),
    folders: Object.fromEntries(texts) as Record<string, string>,
    ...(isOwn === true && { isOwn }),
  };
}

function readRoots({ services: { fs }, profile }: Pick<MainContext, 'services' | 'profile'>): Roots {
  const file = readFileBounded(fs, decisionsFile(profile), FILE_CAP);
  const stored = file.ok ? parseJson(file.text) : undefined;
  const roots = byId(Object.entries(recordOf(stored)).map(([id, value]) => [id, decisionsFrom(value)]));
  if (!isRecord(stored) && (file.ok || file.reason !== 'enoent')) roots[SOME_LOST] = decisionsFrom({});
  return roots;
}

function writeRoots({ services: { fs }, profile }: Pick<MainContext, 'services' | 'profile'>, roots: Roots): void {
  const bytes = Buffer.from(JSON.stringify(roots));
  // The ids and folders are a stranger's, too.
  if (bytes.length > FILE_CAP) throw new Error(`${decisionsFile(profile)} could not be read again`);
  writeFileWhole(fs, decisionsFile(profile), bytes, PRIVATE);
}

/**
 * Notes a root by its id before the profile points at it: whatever it has pointed at is the user's own, unless it is
 * noted here. The first word counts. False when the profile must not point at it, because nothing would tell that it is
 * a stranger's.
 */
export function noteRoot(context: MainContext, id: string, isOwn: boolean): boolean {
  const roots = readRoots(context);
  if (!id || roots[id]) return isOwn || id !== '';
  roots[id] = { may: {}, folders: {}, isOwn: isOwn && !roots[SOME_LOST] };
  const isNoted = attempt(() => {
    writeRoots(context, roots);
    return true;
  });
  return isOwn || isNoted === true;
}

export interface Known extends KnownFolders {
  /**
   * Takes in the list of workspaces, and answers those that nobody has decided about. `knownBefore`: ids, at the first
   * meeting after an update.
   */
  meet(workspaces: readonly MetWorkspace[], knownBefore?: readonly unknown[]): MetWorkspace[];
  isRefused(id: string): boolean;
  /** Notes the user's word. Throws when the profile did not take it: then it counts for this run alone. */
  decide(ids: readonly string[], may: boolean): void;
}

export function createKnown(context: Pick<MainContext, 'services' | 'profile'>): Known {
  const { fs, folders } = context.services;
  let loaded: { rootId: string; known: Decisions; onDisk: string } | undefined;
  /** Where the workspaces really lie. Each start of an agent asks for all of them, and some may lie on a slow drive. */
  const realPlaces = new Map<string, string>();

  function decisions(): Decisions {
    const { rootId, isOwn } = dataRoot;
    if (loaded?.rootId !== rootId) {
      const roots = readRoots(context);
      const stored = roots[rootId];
      const known = stored ?? decisionsFrom({ isOwn: isOwn && !roots[SOME_LOST] });
      loaded = { rootId, known, onDisk: JSON.stringify(stored) ?? '' };
    }
    return loaded.known;
  }

  /** Writes the decisions if they have changed, or if a full disk has refused them before. */
  function save(): void {
    const text = loaded && JSON.stringify(loaded.known);
    if (!loaded || !text || text === loaded.onDisk) return;
    // Read anew: the root of the next start may have been noted meanwhile.
    const roots = readRoots(context);
    roots[loaded.rootId] = loaded.known;
    writeRoots(context, roots);
    loaded.onDisk = text;
  }

  const realPath = (path: string) => attempt(() => fs.realpathSync(path)) ?? withoutTrailingSlashes(path);

  function placeOf(folder: string): string {
    const place = realPlaces.get(folder) ?? attempt(() => fs.realpathSync(folder));
    if (place) realPlaces.set(folder, place);
    return place ?? withoutTrailingSlashes(folder);
  }

  /**
   * Finds where the workspaces really lie, off the main loop and one at a time: a drive that does not answer must not
   * hold up all other reading.
   */
  async function findPlaces(folders: string[]): Promise<void> {
    realPlaces.clear();
    for (const folder of folders) {
      await attemptAsync(async () => realPlaces.set(folder, await fs.promises.realpath(folder)));
    }
  }

  /** The user's word on the folder itself and on those around it, whose servers `claude` takes up as well. */
  function wordOn(folder: string): boolean | undefined {
    const real = realPath(folder);
    if (real === placeOf(folders.home)) return true;
    const { may, folders: places, isOwn } = decisions();
    const around = Object.entries({ ...places, [ROOT]: dataRoot.zuvRootPath ?? '' })
      .map(([id, place]) => ({ word: may[id] ?? isOwn, place: place && placeOf(place) }))
      .filter(({ place }) => place && isAtOrBelow(real, place));
    if (around.some(({ word }) => word === false)) return false;
    // Two workspaces may share a folder.
    const isLetIn = (folder: string) => around.some(({ word, place }) => word && place === folder);
    return (isLetIn(real) && around.every(({ place }) => isLetIn(place))) || undefined;
  }

  return {
    isKnown: (folder) => wordOn(folder) === true,
    isRootKnown() {
      const { may, isOwn = false } = decisions();
      return may[ROOT] ?? isOwn;
    },
    mayRunSettings: (folder) => wordOn(folder) ?? acceptedInClaude(context.services)(realPath(folder)),
    meet(workspaces, knownBefore) {
      const known = decisions();
      known.folders = Object.fromEntries(workspaces.flatMap(({ id, folder }) => (folder ? [[id, folder]] : [])));
      void findPlaces(Object.values(known.folders));
      // Without a folder there is nothing to decide yet: the first workspace may be given a stranger's.
      const all = [{ id: ROOT, folder: dataRoot.zuvRootPath ?? undefined }, ...workspaces].filter(
        ({ id, folder }) => folder || id === ROOT,
      );
      const isOwn = ({ id }: MetWorkspace) => id === ROOT || !knownBefore || knownBefore.includes(id);
      if (known.isOwn) for (const { id } of all.filter(isOwn)) known.may[id] ??= true;
      delete known.isOwn;
      attempt(save);
      return all.filter(({ id }) => known.may[id] === undefined);
    },
    isRefused: (id) => decisions().may[id] === false,
    decide(ids, may) {
      const known = decisions();
      for (const id of ids) known.may[id] = may;
      save();
    },
  };
}
