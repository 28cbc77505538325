// Whether the private `node` is the program that it should be, in a place where nobody else can write.
import type { Stats } from 'node:fs';
import { join } from 'node:path';
import { runtimeBinFolder, runtimeFolder } from '../../../../accounts/main/cli-search.ts';
import { attempt, attemptAsync } from '../../../../base/answer.ts';
import { sha256OfFile } from '../../../../base/main/hash.ts';
import type { Services } from '../../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../../base/main/write.ts';
import { isBelow } from '../../../../base/paths.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { pinnedDigest } from './node-release.ts';

const OTHERS_WRITE = 0o022;

const isOwn = ({ uid }: Stats) => uid === process.getuid?.();
const isClosed = ({ mode }: Stats) => (mode & OTHERS_WRITE) === 0;

const identityOf = ({ dev, ino, size, mode, uid, mtimeMs, ctimeMs }: Stats) =>
  [dev, ino, size, mode, uid, mtimeMs, ctimeMs].join();

/** Whether the file has the pinned digest and was the same one before, while and after it was read. */
export async function isPinnedNode({ fs, platform }: Pick<Services, 'fs' | 'platform'>, file: string) {
  const pinned = pinnedDigest({ platform });
  const before = fs.lstatSync(file);
  if (!pinned) return false;
  if (!before.isFile() || !(before.mode & 0o111) || !isClosed(before) || !isOwn(before)) return false;
  const { O_RDONLY, O_NOFOLLOW } = fs.constants;
  const handle = await fs.promises.open(file, O_RDONLY | O_NOFOLLOW);
  try {
    const isSame = (now: Stats) => identityOf(now) === identityOf(before);
    if (!isSame(await handle.stat())) return false;
    const digest = await sha256OfFile(fs, handle.fd, before.size);
    return digest === pinned && isSame(await handle.stat()) && isSame(fs.lstatSync(file));
  } finally {
    await handle.close();
  }
}

/** The folders on the way to `node`, the profile first. That may be a link, as to another disk. */
function ownFolders(context: MainContext): string[] {
  const { profile, services } = context;
  const real = attempt(() => services.fs.realpathSync(profile)) ?? profile;
  return [real, runtimeFolder(context), runtimeBinFolder(context)];
}

/** Makes the runtime's folders. Under a umask that lets the group write they would never be trusted. */
export function closeRuntimeFolders(context: MainContext): void {
  const { fs } = context.services;
  for (const folder of ownFolders(context)) {
    fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
    const status = fs.lstatSync(folder);
    if (status.isDirectory() && !isClosed(status)) attempt(() => fs.chmodSync(folder, status.mode & ~OTHERS_WRITE));
  }
}

/** Whether any program there could be trusted. */
export function hasSafeFolders(context: MainContext): boolean {
  const isSafe = (folder: string, place: number) => {
    const status = context.services.fs.lstatSync(folder);
    return status.isDirectory() && isClosed(status) && (place === 0 || isOwn(status));
  };
  return attempt(() => ownFolders(context).every(isSafe)) ?? false;
}

/** The real path of the private `node`; undefined unless it may be trusted. */
export function trustedRuntimeNode(context: MainContext): Promise<string | undefined> {
  const { services } = context;
  const { fs } = services;
  return attemptAsync(async () => {
    if (!hasSafeFolders(context)) return undefined;
    const node = fs.realpathSync(join(runtimeBinFolder(context), 'node'));
    if (!isBelow(node, fs.realpathSync(runtimeFolder(context)))) return undefined;
    return (await isPinnedNode(services, node)) ? node : undefined;
  });
}
