// Private files that are written once and never replaced, also when two processes try at the same moment.
import { basename, dirname, join } from 'node:path';
import { attempt, codeOf } from '../../answer.ts';
import { randomHex } from '../../ids.ts';
import { flush, flushFolder } from '../flush.ts';
import type { Disk, FileSystem } from '../services.ts';
import { PRIVATE } from '../write.ts';

const DRAFT = '.draft-';
const NO_HARD_LINKS = ['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'];

function writeNew(fs: FileSystem, file: string, data: string | Uint8Array): void {
  fs.writeFileSync(file, data, { flag: 'wx', mode: PRIVATE });
  flush(fs, file);
}

/** Names the file by a link: unlike a rename it refuses a taken name, and unlike a write it is never half done. */
function linkInPlace(fs: FileSystem, file: string, data: string | Uint8Array): void {
  const draft = file + DRAFT + randomHex(8);
  try {
    writeNew(fs, draft, data);
    fs.linkSync(draft, file);
  } catch (failure) {
    if (!NO_HARD_LINKS.includes(codeOf(failure) ?? '')) throw failure;
    writeNew(fs, file, data);
  } finally {
    attempt(() => fs.unlinkSync(draft));
  }
}

/** Writes a new file. False when another process was first. */
export function createOnce(disk: Disk, file: string, data: string | Uint8Array): boolean {
  const { fs } = disk;
  fs.mkdirSync(dirname(file), { recursive: true });
  try {
    linkInPlace(fs, file, data);
  } catch (failure) {
    const code = codeOf(failure);
    // The winner may already have cleared this process's draft away.
    if (code === 'EEXIST' || (code === 'ENOENT' && fs.existsSync(file))) return false;
    throw failure;
  }
  if (!flushFolder(disk, dirname(file))) throw new Error(`${basename(file)} could not be flushed to disk`);
  return true;
}

/** Removes what a crash left of `createOnce`. Only for a file that exists by now. Never fails. */
export function clearDrafts(fs: FileSystem, file: string): void {
  const folder = dirname(file);
  for (const name of attempt(() => fs.readdirSync(folder)) ?? []) {
    if (name.startsWith(basename(file) + DRAFT)) attempt(() => fs.unlinkSync(join(folder, name)));
  }
}
