// Which workspaces this installation knows. It lies in the profile, so nothing that a folder brings along can say so.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { isRecord, parseJson, recordOf, textOf } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { realPathOf } from '../../../base/main/real-path.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { isAtOrBelow, withoutTrailingSlashes } from '../../../base/paths.ts';
import { createRebase } from '../../../base/rebase.ts';
import { MiB } from '../../../base/sizes.ts';
import type { KnownFolders, MainContext } from '../../../bridge/main/context.ts';
import type { MetWorkspace } from '../../channels.ts';
import { dataRoot } from '../root.ts';
import { acceptedInClaude } from './accepted.ts';
import { foldersInPlay } from './around.ts';
import { runBy } from './brought.ts';

/** The data root as a workspace of its own: the manager works there. */
export const ROOT = '';

interface Decisions {
  /**
   * The user's word on each workspace. Those on deleted ones stay: a Ctrl+Z or another computer may bring them back.
   */
  may: Record<string, boolean>;
  /**
   * The workspaces that brought nothing, so that nobody was asked about them. What has reached them since waits for the
   * user's word; false once he has refused it. A version before this one asks about them anew.
   */
  clean: Record<string, boolean>;
  /** The workspaces whose folder the user has picked himself, which may be a link out of the data root. */
  picked: Record<string, boolean>;
  /** Where each workspace was when the page last told of it. Those that are gone are left out, and refuse nothing. */
  folders: Record<string, string>;
  /** Where the data root itself was at the last start. */
  root?: string;
  /** Whether what is there at the first meeting is the user's own. */
  isOwn?: boolean;
  /**
   * Stands alone in a root that was copied, or put back from a backup: those whose loops and unfinished tasks go on there.
   * They may have been finished since, so the others wait for the user, whatever his word on their folders.
   */
  goOn?: Record<string, boolean>;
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
  const { may, clean, picked, folders, root, isOwn, goOn } = recordOf(stored);
  const texts = Object.entries(recordOf(folders)).filter(([, folder]) => textOf(folder));
  const words = (stored: unknown) => byId(Object.entries(recordOf(stored)).map(([id, value]) => [id, value === true]));
  // An earlier version noted no picks, and let agents work wherever a workspace lay.
  const isEarlier = !clean && words(may)[ROOT];
  return {
    may: words(may),
    clean: words(clean),
    picked: isEarlier ? byId(texts.map(([id]) => [id, true])) : words(picked),
    folders: Object.fromEntries(texts) as Record<string, string>,
    ...(textOf(root) && { root: textOf(root) }),
    ...(isOwn === true && { isOwn }),
    ...(isRecord(goOn) && { goOn: words(goOn) }),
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
  roots[id] = { may: {}, clean: {}, picked: {}, folders: {}, isOwn: isOwn && !roots[SOME_LOST] };
  const isNoted = attempt(() => {
    writeRoots(context, roots);
    return true;
  });
  return isOwn || isNoted === true;
}

/** What is known of a root that the profile has pointed at. */
const knownOf = (roots: Roots, id: string) =>
  roots[id] ?? decisionsFrom({ isOwn: dataRoot.isOwn && !roots[SOME_LOST] });

/** Notes where the root in use is. */
export function notePlace(context: MainContext): void {
  const { rootId, zuvRootPath } = dataRoot;
  const roots = readRoots(context);
  const known = knownOf(roots, rootId);
  if (!rootId || !zuvRootPath || known.root === zuvRootPath) return;
  roots[rootId] = { ...known, root: zuvRootPath };
  writeRoots(context, roots);
}

/**
 * Has the root in use count as the user's own where nobody has decided about it. Workspaces that a page has met there
 * keep the words on them.
 */
export function takeRootAsOwn(context: MainContext): void {
  const { rootId } = dataRoot;
  const roots = readRoots(context);
  const known = knownOf(roots, rootId);
  if (!rootId || (known.may[ROOT] ?? known.clean[ROOT] ?? known.isOwn) !== undefined) return;
  const wasMet = Object.keys(known.folders).length > 0;
  roots[rootId] = { ...known, ...(wasMet ? { may: { ...known.may, [ROOT]: true } } : { isOwn: true }) };
  writeRoots(context, roots);
}

/** Has whatever is unfinished in the root in use wait for the user. */
export function letNothingGoOn(context: MainContext): void {
  dataRoot.wasPutBack = true;
  const roots = readRoots(context);
  roots[dataRoot.rootId] = { ...knownOf(roots, dataRoot.rootId), goOn: {} };
  writeRoots(context, roots);
}

/** Where this installation has last worked in the root of that id; empty when it never has, or cannot tell. */
export const lastPlaceOf = (context: MainContext, id: string) => readRoots(context)[id]?.root ?? '';

/**
 * Has a copied root begin with the user's word on the one that it was copied from. A workspace that a link leads back into
 * that one is asked about anew, and so is whatever was unfinished.
 */
export function copyDecisions(
  context: MainContext,
  from: { id: string; root: string },
  to: { id: string; root: string },
): void {
  const { fs } = context.services;
  const roots = readRoots(context);
  const rebase = createRebase(from.root, to.root);
  const known = JSON.stringify(knownOf(roots, from.id));
  const copied = decisionsFrom(parseJson(rebase?.(known) ?? known));
  const original = realPathOf(fs, from.root);
  for (const [id, folder] of Object.entries(copied.folders)) {
    if (!isAtOrBelow(realPathOf(fs, folder), original)) continue;
    for (const words of [copied.may, copied.clean, copied.picked]) delete words[id];
  }
  roots[to.id] = { ...copied, root: to.root, goOn: {} };
  writeRoots(context, roots);
}

export interface Known extends KnownFolders {
  /**
   * Takes in the list of workspaces, and answers those that nobody has decided about. `knownBefore`: ids, at the first
   * meeting after an update.
   */
  meet(workspaces: readonly MetWorkspace[], knownBefore?: readonly unknown[]): MetWorkspace[];
  isRefused(id: string): boolean;
  /** Whether its folder was decided about, but not what was unfinished there when this copy of its data root was made. */
  waitsInCopy(id: string): boolean;
  /** Those that brought nothing. `isRefused`: the user wants none of what has reached them since. */
  clean(): (Required<MetWorkspace> & { isRefused: boolean })[];
  /** A folder, by its real path, and those around it whose settings reach it, up to one that was let in for good. */
  inPlay(folder: string): string[];
  /** Whether the user trusted this folder, by its real path, in `claude` itself at the last meeting. */
  isAccepted(folder: string): boolean;
  /**
   * Notes the user's word, or null for those that bring nothing. Throws when the profile did not take it: then it counts
   * for this run alone.
   */
  decide(ids: readonly string[], may: boolean | null): void;
}

export function createKnown(context: Pick<MainContext, 'services' | 'profile'>): Known {
  const { fs, folders } = context.services;
  let loaded: { rootId: string; known: Decisions; onDisk: string } | undefined;
  /** Where the workspaces really lie. Each start of an agent asks for all of them, and some may lie on a slow drive. */
  const realPlaces = new Map<string, string>();
  /** The folders that the user has picked, or let in, for the workspaces of this run. */
  const picks = new Set<string>();
  /** Tells which folders the user trusts in `claude` itself, whose file may be long. */
  let accepted: ReturnType<typeof acceptedInClaude> | undefined;

  function decisions(): Decisions {
    const { rootId } = dataRoot;
    if (loaded?.rootId !== rootId) {
      const roots = readRoots(context);
      loaded = { rootId, known: knownOf(roots, rootId), onDisk: JSON.stringify(roots[rootId]) ?? '' };
    }
    return loaded.known;
  }

  /** Writes the decisions if they have changed, or if a full disk has refused them before. */
  function save(): void {
    const text = loaded && JSON.stringify(loaded.known);
    // A root without an id would hand its words on to the next one without.
    if (!loaded?.rootId || !text || text === loaded.onDisk) return;
    // Read anew: the root of the next start may have been noted meanwhile.
    const roots = readRoots(context);
    roots[loaded.rootId] = { ...loaded.known, root: roots[loaded.rootId]?.root };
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

  /** The workspaces by their folders, the data root among them. */
  const placed = () => Object.entries({ ...decisions().folders, [ROOT]: dataRoot.zuvRootPath ?? '' });

  /** What is known of the workspaces on a folder and around it, whose servers `claude` takes up as well. */
  function wordsOn(real: string) {
    const { may, clean, isOwn } = decisions();
    return placed()
      .map(([id, place]) => ({ word: may[id] ?? isOwn, clean: clean[id], place: place && placeOf(place) }))
      .filter(({ place }) => place && isAtOrBelow(real, place));
  }

  /** The user's word on a workspace's folder and on those around it. For what brought nothing, none is needed. */
  function wordOnWorkspace(real: string): boolean | undefined {
    const around = wordsOn(real);
    if (around.some(({ word }) => word === false)) return false;
    // Two workspaces may share a folder.
    const isLetIn = (folder: string) =>
      around.some(({ word, clean, place }) => (word || clean !== undefined) && place === folder);
    return (isLetIn(real) && around.every(({ place }) => isLetIn(place))) || undefined;
  }

  /** The same for any folder. The home itself is the user's own, whoever names it. */
  function wordOn(folder: string): boolean | undefined {
    const real = realPath(folder);
    return real === placeOf(folders.home) || wordOnWorkspace(real);
  }

  /** Whether the user has let in whatever ever reaches this very folder. */
  const isLetInForGood = (real: string) =>
    real === placeOf(folders.home) || wordsOn(real).some(({ word, place }) => word && place === real);

  const inPlay = (real: string) =>
    foldersInPlay({ services: context.services, known: { isKnown: isLetInForGood } }, real);

  function isAccepted(real: string): boolean {
    accepted ??= acceptedInClaude(context.services);
    return accepted(real);
  }

  /** The same for a folder of which something would be left out: he may have trusted it just now. */
  function isAcceptedNow(real: string): boolean {
    if (!accepted?.(real)) accepted = undefined;
    return isAccepted(real);
  }

  /** The workspaces on a folder and around it that brought nothing, so that no yes covers what reaches them. */
  const openOn = (real: string) =>
    wordsOn(real).filter(({ clean, place }) => clean !== undefined && !isLetInForGood(place));

  /** Whether something would run that has reached the folder, or one around it, without the user's word. */
  function hasNews(real: string): boolean {
    return openOn(real).some(({ clean, place }) => {
      const runs = inPlay(place).map((one) => runBy(fs, one));
      const hasAny = runs.some(({ commands, servers }) => commands.length + servers.length > 0);
      return hasAny && !(clean && isAcceptedNow(place));
    });
  }

  function waitsInCopy(id: string): boolean {
    const { may, clean, isOwn, goOn } = decisions();
    return goOn !== undefined && !goOn[id] && ((may[id] ?? isOwn) || clean[id] !== undefined);
  }

  return {
    isKnown: (folder) => wordOn(folder) === true,
    isRootKnown() {
      // One that brought nothing goes on once `ws:meet` has looked at it again.
      const { may, isOwn = false } = decisions();
      return (may[ROOT] ?? isOwn) && !waitsInCopy(ROOT);
    },
    mayWorkIn(folder) {
      const { zuvRootPath } = dataRoot;
      const { picked, folders, isOwn } = decisions();
      if (!zuvRootPath || picks.has(folder) || isOwn) return true;
      if (Object.entries(folders).some(([id, place]) => picked[id] && place === folder)) return true;
      // By its real path, also that of a folder that is gone: a copied root may hold links.
      return (
        isAtOrBelow(realPathOf(fs, folder), realPathOf(fs, zuvRootPath)) || wordOnWorkspace(realPath(folder)) === true
      );
    },
    notePicked: (folder) => void picks.add(folder),
    mayRunSettings(folder) {
      const [word, real] = [wordOn(folder), realPath(folder)];
      return word ? !hasNews(real) : (word ?? isAcceptedNow(real));
    },
    mayRunArrivals(folder) {
      const real = realPath(folder);
      return isLetInForGood(real) || openOn(real).every(({ clean, place }) => clean && isAccepted(place));
    },
    meet(workspaces, knownBefore) {
      const known = decisions();
      accepted = undefined;
      // A workspace that is deleted may come back, and until then its loops are still saved.
      for (const [id, folder] of Object.entries(known.folders)) {
        if (known.picked[id] || known.may[id]) picks.add(folder);
      }
      known.folders = Object.fromEntries(workspaces.flatMap(({ id, folder }) => (folder ? [[id, folder]] : [])));
      for (const { id, folder } of workspaces) if (folder && picks.has(folder)) known.picked[id] = true;
      void findPlaces(Object.values(known.folders));
      // Without a folder there is nothing to decide yet: the first workspace may be given a stranger's.
      const all = [{ id: ROOT, folder: dataRoot.zuvRootPath ?? undefined }, ...workspaces].filter(
        ({ id, folder }) => folder || id === ROOT,
      );
      const isOwn = ({ id }: MetWorkspace) => id === ROOT || !knownBefore || knownBefore.includes(id);
      if (known.isOwn) for (const { id } of all.filter(isOwn)) known.may[id] ??= true;
      delete known.isOwn;
      attempt(save);
      const isNew = ({ id }: MetWorkspace) => known.may[id] === undefined && known.clean[id] === undefined;
      return all.filter((workspace) => isNew(workspace) || waitsInCopy(workspace.id));
    },
    isRefused: (id) => decisions().may[id] === false,
    waitsInCopy,
    clean() {
      const { may, clean } = decisions();
      return placed().flatMap(([id, folder]) =>
        may[id] === undefined && clean[id] !== undefined && !waitsInCopy(id)
          ? { id, folder, isRefused: !clean[id] }
          : [],
      );
    },
    inPlay,
    isAccepted,
    decide(ids, may) {
      const known = decisions();
      for (const id of ids) {
        const isAboutWork = waitsInCopy(id);
        if (known.goOn) known.goOn[id] = true;
        // He was told of nothing else that may have reached the folder.
        if (isAboutWork) continue;
        if (may === null) known.clean[id] ??= true;
        else if (may || known.clean[id] === undefined) known.may[id] = may;
        else known.clean[id] = false;
      }
      save();
    },
  };
}
