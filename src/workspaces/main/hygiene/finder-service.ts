/*
 * Deletes retired entries from the user's Services folder on a Mac, then has the system's services
 * program flush its cache if at least one was there. Failures of the deletion and of the launch
 * are both swallowed.
 */
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

const RETIRED_SERVICES = ['Copiar ruta (Telvano).workflow', 'Copiar ruta (ZUV).workflow'];
const SERVICES_MENU_CACHE = '/System/Library/CoreServices/pbs';

/** Removes the Finder service that older versions installed. Never rejects. */
export async function desinstalaServicioFinder({ services }: MainContext): Promise<void> {
  const { fs, spawn, env, platform, folders } = services;
  if (platform !== 'darwin') return;
  let removed = false;
  for (const name of RETIRED_SERVICES) {
    const bundle = join(folders.home, 'Library', 'Services', name);
    await attemptAsync(async () => {
      // Rejects when the bundle is absent, which leaves the flag false and spares the flush.
      await fs.promises.lstat(bundle);
      await removeTreeAsync(fs, bundle);
      removed = true;
    });
  }
  if (!removed) return;
  attempt(() => {
    const child = spawn(SERVICES_MENU_CACHE, ['-flush'], { env, stdio: 'ignore' });
    // An error event without a listener would be thrown.
    child.on('error', () => {});
    child.unref();
  });
}
