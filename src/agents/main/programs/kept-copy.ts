// On a full disk npm throws the old package away, leaves half of the new one, and reports success.
import { dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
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

/** Takes no room of its own. After a crash it is one of the leftovers that the next update removes. */
export async function keepCopy(fs: FileSystem, prefix: string, program: string, own: CliPackage): Promise<KeptCopy> {
  const folder = packageFolder(prefix, own);
  const copy = join(dirname(folder), `.${own.name}-${randomHex(4)}`);
  const remove = (path: string) => fs.promises.rm(path, { recursive: true, force: true });
  const launcher = attempt(() => fs.readlinkSync(program));
  const isWhole = await attemptAsync(async () => {
    await linkTree(fs, folder, copy);
    return true;
  });
  return {
    drop: () => attemptAsync(() => remove(copy)),
    putBack: () =>
      attemptAsync(async () => {
        if (!isWhole) return remove(copy);
        await remove(folder);
        await fs.promises.rename(copy, folder);
        if (!launcher || attempt(() => fs.readlinkSync(program)) === launcher) return;
        await remove(program);
        await fs.promises.symlink(launcher, program);
      }),
  };
}
