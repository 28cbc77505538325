// Where the page's `localStorage` lies: the desktop and web mode keep it each in its own way. A start takes over what the
// other mode has left, and leaves nothing of it in place. So whatever is there of the other is newer, and no clock is
// asked. A copy of it, and what it replaces, stay beside.
import { dirname, join } from 'node:path';
import { flushFolder } from '../../base/main/flush.ts';
import type { Disk, FileSystem, Services } from '../../base/main/services.ts';
import { lineOfChange, replayLog } from '../../base/main/storage-log.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import type { PageStorage } from '../../shell/index.ts';
import { createPageStorage, storageLogOf } from '../../shell/main/index.ts';
import { openDurableMap, STATE_FILES, writeState } from '../../web/main/stores/durable-map.ts';

type Needs = Pick<Services, 'fs' | 'clock' | 'platform'>;

const isThere = (fs: FileSystem, file: string) => fs.statSync(file, { throwIfNoEntry: false }) !== undefined;

function keepAside(disk: Disk, files: readonly string[]): void {
  for (const file of files.filter((name) => isThere(disk.fs, name))) {
    disk.fs.renameSync(file, `${file}.older`);
    // After a power cut it would come back, and count as newer.
    flushFolder(disk, dirname(file));
  }
}

function openForWeb(services: Needs, folder: string, webs: string[], desktops: string): PageStorage {
  const { fs } = services;
  if (isThere(fs, desktops)) {
    const { items } = replayLog(fs.readFileSync(desktops));
    keepAside(services, webs);
    writeState(fs, folder, items);
    keepAside(services, [desktops]);
  }
  const { entries, change } = openDurableMap(services, folder);
  return { prepare() {}, read: entries, change, flush() {} };
}

function takeOverFromWeb(services: Needs, folder: string, webs: string[], desktops: string): void {
  const { fs } = services;
  if (!webs.some((file) => isThere(fs, file))) return;
  const entries = openDurableMap(services, folder).entries();
  // In one file, so that a single rename ends it.
  writeState(fs, folder, entries);
  keepAside(services, [desktops]);
  writeFileWhole(fs, desktops, entries.map(lineOfChange).join(''), PRIVATE);
  keepAside(services, webs);
}

/** Touches nothing before its first use: another process may still be at work in the profile. */
export function openPageStorage(services: Needs, profile: string, isWeb: boolean): PageStorage {
  const folder = join(profile, 'web');
  const webs = STATE_FILES.map((name) => join(folder, name));
  const desktops = storageLogOf(profile);
  let storage: PageStorage | undefined;

  function open(): PageStorage {
    if (isWeb) return openForWeb(services, folder, webs, desktops);
    takeOverFromWeb(services, folder, webs, desktops);
    return createPageStorage(services, profile);
  }

  function opened(): PageStorage {
    storage ??= open();
    return storage;
  }

  return {
    isAwaited: isWeb,
    prepare: () => opened().prepare(),
    read: () => opened().read(),
    change: (change) => opened().change(change),
    flush: () => storage?.flush(),
  };
}
