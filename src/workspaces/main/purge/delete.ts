import { once } from 'node:events';
import { basename } from 'node:path';
import { attemptAsync, codeOf } from '../../../base/answer.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { orRefuse, PurgeRefusal, withCode } from './failure.ts';

const PASSES = 20;

/** Deletes a tree, and empties a folder again into which some program of the user has written meanwhile. */
async function removeWhileWritten(fs: FileSystem, path: string): Promise<void> {
  for (let pass = 1; ; pass++) {
    try {
      return await removeTreeAsync(fs, path);
    } catch (failure) {
      if (codeOf(failure) !== 'ENOTEMPTY' || pass === PASSES) throw failure;
    }
  }
}

/** Deletes a path for good, or refuses with the reason. Where it is a link, only the link goes. */
export async function wsBorraDeVerdad({ fs, spawn, env }: Services, path: string): Promise<void> {
  const name = basename(path);
  const look = () => orRefuse(`no se pudo comprobar ${name}`, () => statusOf(fs, path));
  await attemptAsync(() => removeWhileWritten(fs, path));
  const left = look();
  if (!left) return;
  // Package managers leave folders that their owner may not write. Given a link, `chmod` would follow it.
  if (left.isDirectory()) {
    await attemptAsync(() => once(spawn('chmod', ['-R', 'u+rwX', path], { env, stdio: 'ignore' }), 'close'));
  }
  await removeWhileWritten(fs, path).catch((failure) => {
    throw withCode(`no se pudo borrar ${name}`, failure);
  });
  if (look()) throw new PurgeRefusal(`no se pudo borrar ${name}`);
}
