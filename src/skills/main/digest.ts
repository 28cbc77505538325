// A skill's content as one number, to tell what the application put somewhere from what the user made of it.
import { createHash, type Hash } from 'node:crypto';
import { join } from 'node:path';
import { parseJsonList } from '../../base/json.ts';
import { fill, withOpenFile } from '../../base/main/open-file.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { entriesOf, type Place, placeOf } from '../../base/main/tree.ts';
import { writeCache } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, zuvPaths } from '../../workspaces/main/index.ts';

const CHUNK = MiB;

/** The files that macOS leaves in every folder that it shows, and beside every file on another system's drive. */
const NO_CONTENT = /^\.(?:DS_Store$|_)/;

function addFile(fs: FileSystem, path: Place, size: number, hash: Hash): Promise<void> {
  return withOpenFile(fs, path, async (file) => {
    const chunk = Buffer.allocUnsafe(Math.min(size + 1, CHUNK));
    for (let at = 0; ; at += chunk.length) {
      const bytes = await fill(file, chunk, at);
      hash.update(bytes);
      if (bytes.length < chunk.length) return;
    }
  });
}

async function addFolder(fs: FileSystem, folder: Place, hash: Hash): Promise<void> {
  const { leaves, folders } = await entriesOf(fs, folder);
  for (const name of [...leaves, ...folders].sort(Buffer.compare)) {
    if (NO_CONTENT.test(name.toString())) continue;
    hash.update(`${name.toString('hex')} ${await digestAt(fs, placeOf(folder, name))}\n`);
  }
}

async function digestAt(fs: FileSystem, path: Place): Promise<string> {
  const status = await fs.promises.lstat(path);
  const hash = createHash('sha256').update(`${status.mode & fs.constants.S_IFMT}\n`);
  if (status.isDirectory()) await addFolder(fs, path, hash);
  else if (status.isFile()) await addFile(fs, path, status.size, hash);
  else if (status.isSymbolicLink()) hash.update(await fs.promises.readlink(path, 'buffer'));
  return hash.digest('hex');
}

/** The digest of everything in a skill, its origin included. Rejects when any of that cannot be read. */
export const digestOf = (fs: FileSystem, skill: string): Promise<string> => digestAt(fs, Buffer.from(skill));

/**
 * The digests of all that was ever put in a skills folder from this data root, with those that are about to be put
 * there. It outlasts the profile, and tells other computers too. Without the record, an older version of ours passes for
 * the user's work, and is kept.
 */
export function rememberOurs({ services: { fs } }: MainContext, current: Iterable<string>): Set<string> {
  const file = join(zuvPaths(dataRoot.zuvRootPath ?? '').data, 'seeded-skills.json');
  const read = readFileBounded(fs, file, MiB);
  const before = new Set((read.ok && parseJsonList(read.text)) || []);
  const all = new Set([...before, ...current].map(String));
  if (all.size > before.size) writeCache(fs, file, [...all]);
  return all;
}
