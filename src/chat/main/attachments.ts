/*
 * Answers the page's requests to keep, show and delete attachments. Bytes and files both come in
 * through copies.add, which hands out a draft to fill and gives back the path of the copy. Showing
 * and deleting first ask copies.ownedPath, so that they touch nothing but such copies. Failures
 * while saving become an answer with a reason instead of being thrown.
 */
import { basename } from 'node:path';
import { attemptAsync, codeOf, messageOf } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import { copyTreeAsync } from '../../base/main/copy.ts';
import { flushAsync } from '../../base/main/flush.ts';
import { PRIVATE } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { imageTypeOf } from '../image-names.ts';
import { openCopies, safeName } from './copies.ts';
import { readImage } from './files.ts';

const OWNER_RUNS = 0o100;

/**
 * An empty message counts as none and gives the fallback.
 */
const reasonOf = (failure: unknown, fallback: string) => textOf((failure as Error | undefined)?.message) || fallback;

/**
 * Some failures tell of a full disk only in their message, without the code.
 */
const isDiskFull = (failure: unknown) => codeOf(failure) === 'ENOSPC' || /no space/i.test(messageOf(failure));

export function registerAttachments(context: MainContext): void {
  const { registry, services } = context;
  const { fs } = services;
  const copies = openCopies(context);

  registry.handle('attach:save', async (file) => {
    try {
      const name = safeName(textOf(file.name));
      const path = await copies.add(name, async (draft) => {
        // "wx" fails if the draft exists already, so nothing is overwritten.
        await fs.promises.writeFile(draft, file.data, { flag: 'wx', mode: PRIVATE });
        // Flushed while still a draft, so that a copy's content is on the disk before the path is
        // answered.
        await flushAsync(fs, draft);
      });
      return { ok: true, path, name };
    } catch (failure) {
      return { ok: false, error: isDiskFull(failure) ? 'NO_SPACE' : reasonOf(failure, 'save failed') };
    }
  });

  registry.handle('attach:from-path', async (given) => {
    try {
      // Inside the try, because basename throws when no path is given. The name is taken before
      // links are resolved, so a link keeps its own.
      const name = basename(given);
      const source = await fs.promises.realpath(given);
      const status = await fs.promises.stat(source);
      if (status.isDirectory()) return { ok: false, error: 'IS_FOLDER' };
      // Keeps out pipes and devices, whose reading might not end.
      if (!status.isFile()) return { ok: false, error: `${name} is not a regular file` };
      const path = await copies.add(name, async (draft) => {
        await copyTreeAsync(services, source, draft);
        // Some drives have no modes.
        await attemptAsync(() => fs.promises.chmod(draft, PRIVATE | (status.mode & OWNER_RUNS)));
      });
      return { ok: true, path, name };
    } catch (failure) {
      return { ok: false, error: reasonOf(failure, 'attach failed') };
    }
  });

  registry.handle('attach:dataurl', async (given) => {
    const path = await copies.ownedPath(given);
    // What is no copy gives an empty path, which has no image type and so ends here too.
    const type = imageTypeOf(path);
    if (!type) return { ok: false };
    const bytes = await attemptAsync(() => readImage(fs, path));
    return bytes ? { ok: true, url: `data:${type};base64,${bytes.toString('base64')}` } : { ok: false, tooBig: true };
  });

  registry.handle('attach:delete', async (given) => {
    const path = await copies.ownedPath(given);
    if (!path) return { ok: false, skipped: true };
    await attemptAsync(() => fs.promises.unlink(path));
    return { ok: true };
  });
}
