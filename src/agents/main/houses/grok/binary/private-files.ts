// Folders and files that are the owner's alone, on a way where nobody else can write.
import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { attempt, codeOf } from '../../../../../base/answer.ts';
import type { FileSystem } from '../../../../../base/main/services.ts';
import { statusOf } from '../../../../../base/main/status.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../../../base/main/write.ts';
import { isAtOrBelow } from '../../../../../base/paths.ts';
import type { GrokHome, GrokPorts, PrivateFiles } from '../parts.ts';
import { isOpenToOthers, isOwn, isWritableByOthers, readPrivateFile } from './checked-file.ts';
import { sameFileIdentity } from './identity.ts';

/**
 * The first folder from `target` up to `root` that is a link, or in which others than the user and the system can write.
 * The root itself may be a link: many a home folder lies on another disk.
 */
export function unsafeFolder(fs: FileSystem, root: string, target: string): string | undefined {
  const top = resolve(root);
  let folder = resolve(target);
  if (!isAtOrBelow(folder, top)) return folder;
  for (; ; folder = dirname(folder)) {
    const status = attempt(() => (folder === top ? fs.statSync(folder) : fs.lstatSync(folder)));
    if (!status?.isDirectory() || isWritableByOthers(status) || !(status.uid === 0 || isOwn(status))) return folder;
    if (folder === top) return undefined;
  }
}

function makePrivate(fs: FileSystem, folder: string): boolean {
  const before = fs.lstatSync(folder);
  if (!before.isDirectory() || !isOwn(before)) return false;
  const isSame = (now: Stats) =>
    now.isDirectory() && now.dev === before.dev && now.ino === before.ino && now.uid === before.uid;
  const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW } = fs.constants;
  const fd = fs.openSync(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  try {
    if (!isSame(fs.fstatSync(fd))) return false;
    fs.fchmodSync(fd, PRIVATE_FOLDER);
    return [fs.fstatSync(fd), fs.lstatSync(folder)].every((now) => isSame(now) && !isOpenToOthers(now));
  } finally {
    fs.closeSync(fd);
  }
}

function writeDraft(fs: FileSystem, draft: string, bytes: Uint8Array): void {
  const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = fs.constants;
  const fd = fs.openSync(draft, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, PRIVATE);
  try {
    fs.writeFileSync(fd, bytes);
    fs.fsyncSync(fd);
    const written = fs.fstatSync(fd);
    const isWhole = written.isFile() && written.size === bytes.length && !isOpenToOthers(written);
    if (!isWhole || !sameFileIdentity(written, fs.lstatSync(draft))) throw new Error('Unsafe Grok private write');
  } finally {
    fs.closeSync(fd);
  }
}

/** Removes what a crash has left of earlier writes. It may hold a key. */
function removeDrafts(fs: FileSystem, file: string): void {
  const isDraft = (name: string) => name.startsWith(`.${basename(file)}.`) && name.endsWith('.tmp');
  for (const name of fs.readdirSync(dirname(file)).filter(isDraft)) fs.rmSync(join(dirname(file), name));
}

/** Makes the folder, with every one that is missing on the way to it. */
export function makePrivateWay(fs: FileSystem, files: Pick<PrivateFiles, '_privateDir'>, folder: string): void {
  if (statusOf(fs, folder)) return;
  makePrivateWay(fs, files, dirname(folder));
  files._privateDir(folder);
}

export function createPrivateFiles({ fs }: Pick<GrokPorts['services'], 'fs'>, home: GrokHome): PrivateFiles {
  const _safeExistingDir = (folder: string) => !unsafeFolder(fs, home.trustedRoot, folder);

  function _privateDir(folder: string): void {
    const unsafe = unsafeFolder(fs, home.trustedRoot, dirname(folder));
    if (unsafe) throw new Error(`Unsafe Grok private directory parent: others can write in ${unsafe}, or it is a link`);
    try {
      fs.mkdirSync(folder, PRIVATE_FOLDER);
    } catch (failure) {
      if (codeOf(failure) !== 'EEXIST') throw failure;
    }
    if (!attempt(() => makePrivate(fs, folder))) throw new Error('Unsafe Grok private directory');
  }

  function _writePrivateFile(file: string, content: string | Uint8Array): void {
    const bytes = Buffer.from(content);
    const folder = dirname(file);
    const draft = join(folder, `.${basename(file)}.${randomUUID()}.tmp`);
    _privateDir(folder);
    attempt(() => removeDrafts(fs, file));
    try {
      writeDraft(fs, draft, bytes);
      _privateDir(folder);
      // One that others can read, as after a copy of the home folder, is replaced by one that they cannot.
      const old = statusOf(fs, file);
      if (old && (!old.isFile() || !isOwn(old))) throw new Error('Unsafe Grok private destination');
      fs.renameSync(draft, file);
    } finally {
      attempt(() => fs.rmSync(draft, { force: true }));
    }
    if (!readPrivateFile(fs, file, Math.max(1, bytes.length)).equals(bytes))
      throw new Error('Grok private write verification failed');
  }

  return {
    _privateDir,
    _safeExistingDir,
    _writePrivateFile,
    readPrivateFile: (file, maxSize) => readPrivateFile(fs, file, maxSize),
  };
}
