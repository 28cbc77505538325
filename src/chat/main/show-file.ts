import type { Stats } from 'node:fs';
import { basename } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import { fill, withOpenFile } from '../../base/main/open-file.ts';
import type { Services } from '../../base/main/services.ts';
import { KiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { exists } from './files.ts';
import { type Sight, type WayToOpen, wayToOpen } from './way-to-open.ts';

const HEAD_BYTES = 4 * KiB;
const ANY_EXECUTE = 0o111;

export interface Shown {
  way: WayToOpen;
  /** Empty on success. */
  error: string;
}

const kindOf = (status: Stats) => (status.isFile() ? 'file' : status.isDirectory() ? 'folder' : 'other');

const headOf = (fs: Services['fs'], path: string) =>
  withOpenFile(fs, path, (file) => fill(file, Buffer.alloc(HEAD_BYTES)));

async function lookAt({ fs, platform }: Services, path: string): Promise<Sight> {
  const real = await fs.promises.realpath(path);
  const status = await fs.promises.stat(real);
  const head = status.isFile() ? await attemptAsync(() => headOf(fs, real)) : Buffer.alloc(0);
  return {
    // What cannot be read can still be run.
    kind: head ? kindOf(status) : 'other',
    names: [basename(path), basename(real)],
    head: head ?? Buffer.alloc(0),
    executable: (status.mode & ANY_EXECUTE) !== 0,
    mac: platform === 'darwin',
  };
}

async function wayFor(services: Services, path: string): Promise<WayToOpen> {
  const seen = await attemptAsync(() => lookAt(services, path));
  if (seen) return wayToOpen(seen);
  // One that is not there gets the opener's own sentence.
  return (await exists(services.fs, path)) ? 'folder' : 'open';
}

/** The only way by which a file goes to the desktop. What would run is shown in its folder instead. */
export async function showFile({ services, shell: { opener } }: MainContext, path: string): Promise<Shown> {
  const way = await wayFor(services, path);
  if (way === 'open') return { way, error: await opener.openPath(path) };
  if (way === 'text' && !(await opener.openText(path))) return { way, error: '' };
  return { way: 'folder', error: await opener.showInFolder(path) };
}
