// Where the page's `localStorage` lies: the desktop and web mode keep it each in its own way. Each start goes on with what
// the other mode has left. The desktop's log, where there is one, is always the newer, so no clock is asked: a server
// takes it away, and the desktop makes it whole, in one step, from what a server has left.
import { join } from 'node:path';
import { flushFolder } from '../../base/main/flush.ts';
import type { Services } from '../../base/main/services.ts';
import { lineOfChange } from '../../base/main/storage-log.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import type { PageStorage } from '../../shell/index.ts';
import { createPageStorage, storageLogOf } from '../../shell/main/index.ts';
import { ensurePrivateFolder } from '../../web/main/private-folder.ts';
import { openDurableMap, STATE_FILES } from '../../web/main/stores/durable-map.ts';

/**
 * Opens the page's storage as this mode keeps it. Touches nothing before the first use: another process may still be at
 * work in the profile.
 */
export function openPageStorage(
  services: Pick<Services, 'fs' | 'clock' | 'platform'>,
  profile: string,
  isWeb: boolean,
): PageStorage {
  const { fs } = services;
  const folder = join(profile, 'web');
  const [map, mapLog] = STATE_FILES.map((name) => join(folder, name)) as [string, string];
  const desktopLog = storageLogOf(profile);
  let storage: PageStorage | undefined;

  const isThere = (file: string) => fs.statSync(file, { throwIfNoEntry: false }) !== undefined;
  const wasWeb = () => !isThere(desktopLog) && (isThere(map) || isThere(mapLog));

  function openMap() {
    const { entries, change } = openDurableMap(services, folder);
    return { isAwaited: true, prepare() {}, read: entries, change, flush() {} } satisfies PageStorage;
  }

  function openForWeb(): PageStorage {
    if (!isThere(desktopLog)) return openMap();
    ensurePrivateFolder(fs, folder);
    for (const file of [map, mapLog].filter(isThere)) fs.renameSync(file, `${file}.older`);
    // After a power cut the old files would come back, and mix with what takes their place.
    flushFolder(services, folder);
    // Both logs are alike, so this needs no room on the disk.
    fs.renameSync(desktopLog, mapLog);
    for (const changed of [folder, profile]) flushFolder(services, changed);
    return openMap();
  }

  function openForDesktop(): PageStorage {
    if (wasWeb()) {
      const left = openMap();
      try {
        writeFileWhole(fs, desktopLog, left.read().map(lineOfChange).join(''), PRIVATE);
      } catch {
        // There is no room for a second copy. Until a later start finds some, the desktop goes on with the first.
        return left;
      }
    }
    return createPageStorage(services, profile);
  }

  function opened(): PageStorage {
    storage ??= isWeb ? openForWeb() : openForDesktop();
    return storage;
  }

  return {
    /** Whether the page waits for each change until it is on disk. Throws for what no start may go on without. */
    get isAwaited() {
      return isWeb || (wasWeb() && opened().isAwaited === true);
    },
    prepare: () => opened().prepare(),
    read: () => opened().read(),
    change: (change) => opened().change(change),
    edit: (key, parts) => opened().edit?.(key, parts),
    flush: () => storage?.flush(),
  };
}
