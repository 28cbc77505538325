// What older versions left behind: stores in the profile folder, and profile folders under other names.

import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { parseJsonList } from '../../base/json.ts';
import { readFileBounded } from '../../base/main/read.ts';
import { realPathOf } from '../../base/main/real-path.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { copyIfAbsent, needsCopy } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { zuvPaths } from './root.ts';

const CHATS = 'conversations.json';
const VAULT_FILES = ['vault.enc', 'vault-keys.json', 'vault-shares.json', 'vault-ignored.json'];
const KEY_SEED = '.zuv-keyseed';
const KEY_SEED_MARKER = `${KEY_SEED}.initialized`;
/** The names of older profile folders. The last is the one that the shell's browser gives to a nameless application. */
const OLDER_PROFILES = ['ZUV', 'zuv', 'chromium'];
const OWN_CHATS_CAP = 64 * MiB;
const OLDER_CHATS_CAP = 192 * MiB;

/** Copies the stores of the profile into a root, where nothing is overwritten. */
export function copyProfileStores({ services: { fs }, profile }: MainContext, root: string): void {
  for (const name of [...VAULT_FILES, CHATS, 'attachments']) {
    attempt(() => copyIfAbsent(fs, join(profile, name), join(zuvPaths(root).data, name)));
  }
}

/** How many chats a folder's list has; -1 when it has no readable one. */
function chatCount(fs: FileSystem, folder: string, cap: number): number {
  const read = readFileBounded(fs, join(folder, CHATS), cap);
  return (read.ok ? parseJsonList(read.text)?.length : undefined) ?? -1;
}

/** The older profiles that have chats, by real path: links and file systems can give one folder several names. */
function olderProfiles({ services: { fs, folders }, profile }: MainContext): string[] {
  const candidates = new Set(OLDER_PROFILES.map((name) => realPathOf(fs, join(folders.appData, name))));
  candidates.delete(realPathOf(fs, profile));
  return [...candidates].filter((folder) => fs.existsSync(join(folder, CHATS)));
}

/**
 * What the profile lacks of an older one, in the order of copying. The seed comes first, because a profile with
 * encrypted files and no seed refuses every key for ever. The chats come last, because they are what tells the next
 * start that the recovery is over.
 */
function filesToRecover(fs: FileSystem, older: string, profile: string): string[] {
  const lacks = (name: string) => needsCopy(fs, join(older, name), join(profile, name));
  const takesSeed = lacks(KEY_SEED) && !fs.existsSync(join(profile, KEY_SEED_MARKER));
  return [...(takesSeed ? [KEY_SEED, KEY_SEED_MARKER] : []), 'session', ...VAULT_FILES, CHATS].filter(lacks);
}

function fullestOf(fs: FileSystem, folders: string[]): string | undefined {
  const counts = folders.map((folder) => chatCount(fs, folder, OLDER_CHATS_CAP));
  const most = Math.max(0, ...counts);
  return folders.find((_, index) => counts[index] === most);
}

/** Copies in what this profile lacks, when it has no chats, from the older one that has the most. Never fails. */
export function recoverOrphanedData(context: MainContext): void {
  const { services, profile } = context;
  const { fs } = services;
  attempt(() => {
    const candidates = olderProfiles(context);
    // This runs at every start, and counting chats parses whole histories: first see whether a count could matter.
    if (!candidates.some((older) => filesToRecover(fs, older, profile).length > 0)) return;
    if (chatCount(fs, profile, OWN_CHATS_CAP) > 0) return;
    const older = fullestOf(fs, candidates);
    if (!older) return;
    for (const name of filesToRecover(fs, older, profile)) copyIfAbsent(fs, join(older, name), join(profile, name));
  });
}
