// Which skills belong to a project's repository. Its team shares them through git, which would report them as deleted.
import { dirname, join, relative, resolve } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { fill, withOpenFile } from '../../base/main/open-file.ts';
import { pacing } from '../../base/main/pace.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { statusOf, unlessAbsent } from '../../base/main/status.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import { trackedPaths } from './git-index.ts';

const INDEX_CAP = 256 * MiB;
const NOTE_CAP = 8 * KiB;

export interface Entries {
  folder: string;
  names: string[];
}

interface Placed extends Entries {
  /** The index of the repository that the folder lies in. */
  index: string | undefined;
  /** What begins the paths of the folder's entries there. */
  prefix: string;
}

/** The volumes of macOS ignore case, and how an accent is composed. */
const comparable = (path: string) => path.normalize('NFC').toLowerCase();

/** The repository that a note names. Worktrees and submodules have theirs elsewhere, and only a note of its place. */
function noted(fs: FileSystem, note: string): string {
  const read = readFileBounded(fs, note, NOTE_CAP);
  const place = read.ok && /^gitdir: (.+?)[\r\n]*$/s.exec(read.text)?.[1];
  if (!place) throw new Error(`${note} names no repository`);
  return resolve(dirname(note), place);
}

function indexIn(fs: FileSystem, folder: string): string | undefined {
  const git = join(folder, '.git');
  const status = unlessAbsent(() => fs.statSync(git));
  if (!status) return undefined;
  const index = join(status.isDirectory() ? git : noted(fs, git), 'index');
  // Git brings the files first, and lists them when it is done.
  if (statusOf(fs, `${index}.lock`)) throw new Error(`${git} is being changed`);
  return status.isDirectory() && !statusOf(fs, index) ? undefined : index;
}

function repositoryOf(fs: FileSystem, folder: string): { top: string; index: string } | undefined {
  const index = indexIn(fs, folder);
  if (index) return { top: folder, index };
  return dirname(folder) === folder ? undefined : repositoryOf(fs, dirname(folder));
}

function readIndex(fs: FileSystem, index: string): Promise<Buffer> {
  return withOpenFile(fs, index, async (file) => {
    const { size } = await file.stat();
    if (size > INDEX_CAP) throw new Error(`${index} is too large`);
    return fill(file, Buffer.allocUnsafe(size));
  });
}

/** The entries of these folders that git tracks, wholly or in part. */
async function trackedIn({ fs, clock }: Services, index: string, folders: string[]): Promise<Set<string>> {
  const pause = pacing(clock);
  const tracked = new Set<string>();
  for (const bytes of trackedPaths(await readIndex(fs, index))) {
    await pause();
    const path = comparable(Buffer.from(bytes, 'latin1').toString());
    for (const folder of folders) {
      if (path.endsWith('/') && folder.startsWith(path)) throw new Error(`${index} does not tell what is in ${path}`);
      if (!path.startsWith(folder)) continue;
      const [name = ''] = path.slice(folder.length).split('/');
      tracked.add(folder + name);
    }
  }
  return tracked;
}

/** Whether a skill is a repository itself, as a cloned one is. A link is none, even when it leads to one. */
export function isRepository(fs: FileSystem, path: string): boolean {
  return statusOf(fs, path)?.isDirectory() === true && statusOf(fs, join(path, '.git')) !== undefined;
}

function placed(fs: FileSystem, { folder, names }: Entries): Placed {
  const real = fs.realpathSync(folder);
  const { top, index } = repositoryOf(fs, real) ?? { top: real };
  const inside = relative(top, real);
  return {
    folder,
    names: names.filter((name) => !isRepository(fs, join(folder, name))),
    index,
    prefix: inside && comparable(`${inside}/`),
  };
}

/** The paths of those entries that git does not track. One that cannot be judged is not among them. */
export async function untracked(services: Services, entries: Entries[]): Promise<Set<string>> {
  const asked = entries.filter(({ names }) => names.length > 0);
  const all = asked.flatMap((one) => attempt(() => placed(services.fs, one)) ?? []);
  const free = new Set<string>();
  for (const index of new Set(all.map((one) => one.index))) {
    const here = all.filter((one) => one.index === index);
    const prefixes = here.map(({ prefix }) => prefix);
    const tracked = index ? await attemptAsync(() => trackedIn(services, index, prefixes)) : new Set<string>();
    if (!tracked) continue;
    for (const { folder, names, prefix } of here) {
      for (const name of names) if (!tracked.has(prefix + comparable(name))) free.add(join(folder, name));
    }
  }
  return free;
}
