// Key seeds of other installations. The user puts one beside the own seed to open a vault that came with a data root.
import { basename, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { randomHex } from '../../base/ids.ts';
import { decrypt } from '../../base/main/encrypted/format.ts';
import { foreignStoreKey } from '../../base/main/encrypted/store-key.ts';
import type { FileSystem } from '../../base/main/services.ts';

const BROUGHT = '.zuv-keyseed-anterior';
const USED = '.usada-';

export interface BroughtSeed {
  file: string;
  /** Whether what it opened was encrypted anew. It is kept: the other installation may go on writing with it. */
  used: boolean;
  /** Opens a store. Undefined when the seed does not fit, or is none at all. */
  open(bytes: Buffer): string | undefined;
}

/** Finds the seeds that were brought, new ones first. */
export function broughtSeeds(fs: FileSystem, profile: string): BroughtSeed[] {
  const names = (attempt(() => fs.readdirSync(profile)) ?? []).filter((name) => name.startsWith(BROUGHT)).sort();
  const seeds = names.map((name): BroughtSeed => {
    const file = join(profile, name);
    const key = foreignStoreKey(fs, file);
    return { file, used: name.includes(USED), open: (bytes) => key && attempt(() => decrypt(key, bytes)) };
  });
  return [...seeds.filter(({ used }) => !used), ...seeds.filter(({ used }) => used)];
}

export function markUsed(fs: FileSystem, { file }: BroughtSeed): void {
  fs.renameSync(file, file + USED + randomHex(4));
}

/** The place where the next one can be put without replacing another. */
export function freePlace(profile: string, seeds: BroughtSeed[]): string {
  const taken = seeds.map(({ file }) => basename(file));
  let name = BROUGHT;
  for (let count = 2; taken.includes(name); count++) name = `${BROUGHT}-${count}`;
  return join(profile, name);
}
