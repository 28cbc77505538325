// Holds a working folder by an open descriptor, so that a rename between a check and a start leads no child elsewhere.
// Linux reaches what a descriptor holds by a path; elsewhere no folder can be held.
import type { SpawnOptions } from 'node:child_process';
import { join, relative, resolve } from 'node:path';
import { codeOf, messageOf } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import type { Services } from '../../../base/main/services.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { guardFolders, type HeldFolder, mismatch } from './guard.ts';

export interface FolderIdentity {
  dev: number | bigint | string;
  ino: number | bigint | string;
}

type Failed = { ok: false; error: string };
export type Registered = { ok: true; id: string; root: string; dev: number; ino: number } | Failed;

export interface WorkingFolders {
  /** Holds a folder. Refused unless it is the expected one. */
  register(folder: string, expected: FolderIdentity | undefined): Registered;
  release(id: string): boolean;
  /** Starts a child, in the held folder itself when the options name one that is held, or a folder inside it. */
  spawn: Services['spawn'];
  /** Deletes everything inside, not the folder itself. */
  purgeContents(id: string): Promise<{ ok: true; dev: number; ino: number } | Failed>;
  deleteReservedDirectorySync(folder: string, expected: FolderIdentity): { ok: true } | Failed;
  identity(id: string): Pick<HeldFolder, 'root' | 'dev' | 'ino'> | undefined;
  active(): number;
}

const failed = (error: string): Failed => ({ ok: false, error });
const reasonOf = (failure: unknown) => failed(codeOf(failure) ?? messageOf(failure));
const isSame = (one: FolderIdentity, other: FolderIdentity) =>
  String(one.dev) === String(other.dev) && String(one.ino) === String(other.ino);

export function createWorkingFolders({
  fs,
  spawn,
  platform,
}: Pick<Services, 'fs' | 'spawn' | 'platform'>): WorkingFolders {
  const held = new Map<string, HeldFolder>();
  const folders = new Set<HeldFolder>();

  const wayTo = ({ fd }: Pick<HeldFolder, 'fd'>) => `/proc/self/fd/${fd}`;

  function register(folder: string, expected: FolderIdentity | undefined): Registered {
    if (platform !== 'linux') return failed(mismatch().message);
    const root = resolve(folder);
    let fd: number | undefined;
    try {
      fd = fs.openSync(root, fs.constants.O_RDONLY | fs.constants.O_DIRECTORY | fs.constants.O_NOFOLLOW);
      const { dev, ino } = fs.fstatSync(fd);
      if (!expected || !isSame({ dev, ino }, expected)) throw mismatch();
      const [id, capability] = [randomHex(16), { root, fd, dev, ino }];
      held.set(id, capability);
      folders.add(capability);
      guardFolders(folders);
      return { ok: true, id, root, dev, ino };
    } catch {
      if (fd !== undefined) fs.closeSync(fd);
      return failed(mismatch().message);
    }
  }

  function release(id: string): boolean {
    const capability = held.get(id);
    if (!capability) return false;
    held.delete(id);
    folders.delete(capability);
    fs.closeSync(capability.fd);
    return true;
  }

  /** The held folder around the path; of several, the innermost. */
  function holderOf(path: string): HeldFolder | undefined {
    const holders = [...folders].filter(({ root }) => isAtOrBelow(path, root));
    return holders.sort((one, other) => other.root.length - one.root.length)[0];
  }

  function heldPlace({ cwd }: SpawnOptions): string | undefined {
    const wanted = typeof cwd === 'string' && folders.size > 0 ? resolve(cwd) : undefined;
    const holder = wanted && holderOf(wanted);
    return holder && join(wayTo(holder), relative(holder.root, wanted));
  }

  const spawnInside = (command: string, args: string[], options: SpawnOptions = {}) => {
    const cwd = heldPlace(options);
    return spawn(command, args, cwd ? { ...options, cwd } : options);
  };

  return {
    register,
    release,
    spawn: spawnInside as Services['spawn'],
    async purgeContents(id) {
      const capability = held.get(id);
      if (!capability) return failed(mismatch().message);
      let fd: number | undefined;
      try {
        // One of its own: after a release, the held one's number may be another folder's.
        fd = fs.openSync(wayTo(capability), 'r');
        const place = wayTo({ fd });
        for (const name of await fs.promises.readdir(place)) {
          await fs.promises.rm(join(place, name), { recursive: true, force: true });
        }
      } catch (failure) {
        return reasonOf(failure);
      } finally {
        if (fd !== undefined) fs.closeSync(fd);
      }
      return { ok: true, dev: capability.dev, ino: capability.ino };
    },
    deleteReservedDirectorySync(folder, expected) {
      const registered = register(folder, expected);
      if (!registered.ok) return registered;
      const { id, root } = registered;
      try {
        const place = wayTo(held.get(id) as HeldFolder);
        for (const name of fs.readdirSync(place)) fs.rmSync(join(place, name), { recursive: true, force: true });
        const status = fs.lstatSync(root);
        if (!status.isDirectory() || !isSame(status, registered)) return failed('purge_folder_identity_mismatch');
        fs.rmdirSync(root);
      } catch (failure) {
        return reasonOf(failure);
      } finally {
        release(id);
      }
      return fs.existsSync(root) ? failed('remove_failed') : { ok: true };
    },
    identity: (id) => held.get(id),
    active: () => held.size,
  };
}
