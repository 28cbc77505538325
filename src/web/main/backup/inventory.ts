// What belongs to a backup. The application writes its own files at any time, also while somebody only types. All others
// must stand still until the archive holds them, so each is known by what changes with it.
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { FileSystem } from '../../../base/main/services.ts';
import { changeMarkOf, unlessAbsentAsync } from '../../../base/main/status.ts';
import { entriesOf, inLanes, type Place, placeOf } from '../../../base/main/tree.ts';

export interface Scope {
  /** The folders that belong to a backup: whole paths, none of them below another. */
  places: string[];
  leftOut: string[];
  /** Whether the application writes the files that lie directly in this folder. */
  isOwn(folder: string): boolean;
}

interface Inventory {
  /** The names of all but the application's own files, as `namesOf` has them. */
  names: Buffer[];
  /** Another text when any of these files has changed. */
  digest: string;
  /** The file that changed last. */
  latest: string;
  ownFolders: Place[];
}

type Entry = [Place, Stats];

const END = Buffer.alloc(1);

/** Paths as the archiver takes them: without their first slash, with a zero byte behind each. */
export const namesOf = (places: Place[]): Buffer => Buffer.concat(places.flatMap((place) => [place.subarray(1), END]));

export function createInventory(fs: FileSystem, { places, leftOut, isOwn }: Scope) {
  /** What is known of a file; undefined for one that has vanished meanwhile. */
  const statusOf = (place: Place) => unlessAbsentAsync(() => fs.promises.lstat(place));

  async function listOf(folder: Place): Promise<{ files: Entry[]; folders: Place[] }> {
    const skipped = leftOut.filter((path) => dirname(path) === String(folder)).map((path) => basename(path));
    const { leaves = [], folders = [] } = (await unlessAbsentAsync(() => entriesOf(fs, folder))) ?? {};
    const placesOf = (names: Buffer[]) =>
      names
        .filter((name) => !skipped.includes(String(name)))
        .sort(Buffer.compare)
        .map((name) => placeOf(folder, name));
    const found = placesOf(leaves).map((place) => ({ place, status: undefined as Stats | undefined }));
    await inLanes(found, async (entry) => {
      entry.status = await statusOf(entry.place);
    });
    // Sockets and FIFOs hold no data.
    const files = found.flatMap(({ place, status }): Entry[] =>
      status?.isFile() || status?.isSymbolicLink() ? [[place, status]] : [],
    );
    return { files, folders: placesOf(folders) };
  }

  return {
    async all(): Promise<Inventory> {
      const digest = createHash('sha256');
      const inventory: Inventory = { names: [], digest: '', latest: '', ownFolders: [] };
      let latestChange = 0;

      function note(place: Place, status: Stats | undefined): void {
        if (!status || status.ctimeMs <= latestChange) return;
        latestChange = status.ctimeMs;
        inventory.latest = String(place);
      }

      async function visit(folder: Place): Promise<void> {
        const { files, folders } = await listOf(folder);
        const isOurs = isOwn(String(folder));
        if (isOurs) inventory.ownFolders.push(folder);
        else note(folder, await statusOf(folder));
        const others = files.filter(([, status]) => !isOurs || !status.isFile());
        for (const entry of others) note(...entry);
        const names = namesOf([folder, ...others.map(([place]) => place)]);
        inventory.names.push(names);
        digest.update(names).update(others.map(([, status]) => changeMarkOf(status)).join());
        for (const inner of folders) await visit(inner);
      }

      for (const place of places) await visit(Buffer.from(place));
      return { ...inventory, digest: digest.digest('hex') };
    },

    /** The application's files in these folders, each with what changes when it does. */
    async own(folders: Place[]): Promise<{ place: Place; mark: string }[]> {
      const lists: Entry[][] = [];
      for (const folder of folders) lists.push((await listOf(folder)).files);
      return lists.flat().flatMap(([place, status]) => (status.isFile() ? { place, mark: changeMarkOf(status) } : []));
    },
  };
}
