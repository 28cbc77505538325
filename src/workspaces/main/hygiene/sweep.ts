// Deletes what is old in a folder, but no link. What fails does not stop a pass, and waits for a later one.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { isBelow } from '../../../base/paths.ts';

export const HIGIENE_TOPE_FICHEROS = 40_000;

export interface Pass {
  fs: FileSystem;
  agentsBusy(): boolean;
  /** The number of entries walked and deleted, counted together. */
  walked: number;
  /** Whether an agent has started meanwhile. Then nothing more is deleted. */
  interrupted: boolean;
}

const isOver = (pass: Pass) => pass.interrupted || pass.walked >= HIGIENE_TOPE_FICHEROS;

/** Counts an entry. False when the walk must stop before it. */
function step(pass: Pass): boolean {
  if (!isOver(pass)) pass.walked++;
  return !isOver(pass);
}

/** Whether no agent has started. The pass lets the main loop run, so this is asked right before every deletion. */
function mayDelete(pass: Pass): boolean {
  pass.interrupted ||= pass.agentsBusy();
  return !pass.interrupted;
}

const tryStatus = (fs: FileSystem, path: string) => attemptAsync(() => fs.promises.lstat(path));

const listingOf = (fs: FileSystem, folder: string) =>
  attemptAsync(() => fs.promises.readdir(folder, { withFileTypes: true }));

/** The real path of a real folder inside the profile; empty for anything else. */
export async function raizSegura(fs: FileSystem, candidate: string, profile: string): Promise<string> {
  const [real, realProfile] = await Promise.all(
    [candidate, profile].map((path) => attemptAsync(() => fs.promises.realpath(path))),
  );
  if (!real || !realProfile || !isBelow(real, realProfile)) return '';
  return (await tryStatus(fs, candidate))?.isDirectory() ? real : '';
}

async function tamanoDe(folder: string, pass: Pass): Promise<number> {
  let bytes = 0;
  for (const entry of (await listingOf(pass.fs, folder)) ?? []) {
    if (!step(pass)) break;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) bytes += await tamanoDe(path, pass);
    else if (entry.isFile()) bytes += (await tryStatus(pass.fs, path))?.size ?? 0;
  }
  return bytes;
}

/** Deletes a folder, which first gets another name: an agent that starts meanwhile must not find half a cache. */
async function removeFolder(fs: FileSystem, folder: string): Promise<void> {
  const aside = `${folder}.borrando`;
  const moved = attempt(() => {
    fs.renameSync(folder, aside);
    return aside;
  });
  await removeTreeAsync(fs, moved ?? folder);
}

/**
 * Deletes an entry that is older than `limit`, and answers the bytes freed. A folder is judged by its own date,
 * whatever it holds.
 */
async function borraSiViejo(entry: string, limit: number, pass: Pass): Promise<number> {
  if (isOver(pass)) return 0;
  const status = await tryStatus(pass.fs, entry);
  if (!status || status.isSymbolicLink() || status.mtimeMs >= limit) return 0;
  const bytes = status.isDirectory() ? await tamanoDe(entry, pass) : status.size;
  if (!mayDelete(pass)) return 0;
  try {
    await (status.isDirectory() ? removeFolder(pass.fs, entry) : pass.fs.promises.unlink(entry));
  } catch {
    return 0;
  }
  pass.walked++;
  return bytes;
}

export async function sweepEntries(root: string, limit: number, pass: Pass, namePart = ''): Promise<number> {
  let freed = 0;
  for (const { name } of (await listingOf(pass.fs, root)) ?? []) {
    if (isOver(pass)) break;
    if (name.includes(namePart)) freed += await borraSiViejo(join(root, name), limit, pass);
  }
  return freed;
}

export function sweepBackups(root: string, limit: number, pass: Pass): Promise<number> {
  return sweepEntries(root, limit, pass, '.backup-');
}

/** Deletes the old logs at any depth, and the folders below the root that this leaves empty. */
export async function barreRollouts(root: string, limit: number, pass: Pass): Promise<number> {
  let freed = 0;

  async function leavesSomething(folder: string): Promise<boolean> {
    const entries = await listingOf(pass.fs, folder);
    if (!entries) return true;
    let left = false;
    for (const entry of entries) {
      if (!step(pass)) return true;
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        if (await leavesSomething(path)) left = true;
      } else {
        const bytes = entry.name.endsWith('.jsonl') ? await borraSiViejo(path, limit, pass) : 0;
        freed += bytes;
        if (!bytes) left = true;
      }
    }
    if (!left && folder !== root && mayDelete(pass)) await attemptAsync(() => pass.fs.promises.rmdir(folder));
    return left;
  }

  await leavesSomething(root);
  return freed;
}
