// On a full disk npm throws the old package away, leaves half of the new one, and reports success.
import { dirname, join } from 'node:path';
import { attempt, attemptAsync, codeOf } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { type CliPackage, packageFolder } from './packages.ts';

export interface KeptCopy {
  drop(): Promise<unknown>;
  putBack(): Promise<unknown>;
}

async function linkTree(fs: FileSystem, from: string, to: string): Promise<void> {
  await fs.promises.mkdir(to);
  for (const entry of await fs.promises.readdir(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    await (entry.isDirectory() ? linkTree(fs, source, target) : fs.promises.link(source, target));
  }
}

/**
 * Keeps a copy of the package, which takes hardly any room. After a crash it is one of the leftovers that the next
 * update removes. Rejects when the disk is full; whatever else prevents a copy leaves the update without one.
 */
export async function keepCopy(fs: FileSystem, prefix: string, program: string, own: CliPackage): Promise<KeptCopy> {
  const folder = packageFolder(prefix, own);
  const copy = join(dirname(folder), `.${own.name}-${randomHex(4)}`);
  const remove = (path: string) => fs.promises.rm(path, { recursive: true, force: true });
  const launcher = attempt(() => fs.readlinkSync(program));
  const drop = () => attemptAsync(() => remove(copy));
  let isWhole = true;
  try {
    await linkTree(fs, folder, copy);
  } catch (failure) {
    isWhole = false;
    await drop();
    // Where there is no room for the copy there is none for the new version either.
    if (['ENOSPC', 'EDQUOT'].includes(codeOf(failure) ?? '')) throw failure;
  }
  return {
    drop,
    putBack: () =>
      attemptAsync(async () => {
        if (!isWhole) return;
        await remove(folder);
        await fs.promises.rename(copy, folder);
        if (!launcher || attempt(() => fs.readlinkSync(program)) === launcher) return;
        await remove(program);
        await fs.promises.symlink(launcher, program);
      }),
  };
}
