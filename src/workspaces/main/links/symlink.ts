import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { existingRealPath, statusOf } from '../../../base/main/status.ts';
import { copyIfAbsent } from '../../../base/main/write.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { SET_ASIDE } from './names.ts';

/** Renames what stands at a path, and answers its new path. */
function setAside({ fs, clock }: Services, path: string): string {
  let time = clock.now();
  while (statusOf(fs, `${path}${SET_ASIDE}${time}`)) time++;
  const aside = `${path}${SET_ASIDE}${time}`;
  fs.renameSync(path, aside);
  return aside;
}

/** Whether the place leads to the target already, or holds it: then moving the place would take the target along. */
export function mustStay(fs: FileSystem, place: string, target: string): boolean {
  const realPlace = existingRealPath(fs, place);
  const realTarget = existingRealPath(fs, target);
  if (!realPlace || !realTarget) return false;
  return fs.lstatSync(place).isSymbolicLink() ? realPlace === realTarget : isAtOrBelow(realTarget, realPlace);
}

/** Makes the links of `source` that `target` lacks, and answers the other entries that it lacks, to be copied. */
export function carryLinks(fs: FileSystem, source: string, target: string): { from: string; to: string }[] {
  const entries = fs.readdirSync(source).map((name) => ({ from: join(source, name), to: join(target, name) }));
  const toCopy = [];
  for (const entry of entries.filter(({ to }) => !statusOf(fs, to))) {
    if (!fs.lstatSync(entry.from).isSymbolicLink()) toCopy.push(entry);
    else fs.symlinkSync(resolve(fs.realpathSync(source), fs.readlinkSync(entry.from)), entry.to);
  }
  return toCopy;
}

/**
 * Puts a link in the place of another one, of nothing or, with `keeps`, of anything, and answers where that lies now.
 * It is made beside its place first: a disk that has no room for it leaves everything as it was.
 */
export function putLink(services: Services, link: string, target: string, keeps = false): string | undefined {
  const { fs } = services;
  const draft = `${link}.partial`;
  if (statusOf(fs, draft)?.isSymbolicLink()) fs.unlinkSync(draft);
  fs.symlinkSync(target, draft, 'dir');
  let aside: string | undefined;
  try {
    if (keeps) aside = setAside(services, link);
    fs.renameSync(draft, link);
    return aside;
  } catch (failure) {
    attempt(() => aside && fs.renameSync(aside, link));
    attempt(() => fs.unlinkSync(draft));
    throw failure;
  }
}

/**
 * Makes `link` a link to the folder `target`, keeping what was there; another link only with `keepsLink`. It copies
 * without waiting, and never throws.
 */
export function ensureSymlink({ services }: MainContext, link: string, target: string, keepsLink = false): void {
  const { fs } = services;
  attempt(() => {
    fs.mkdirSync(target, { recursive: true });
    fs.mkdirSync(dirname(link), { recursive: true });
    const status = statusOf(fs, link);
    const isLink = status?.isSymbolicLink();
    // A link that leads in a circle cannot be followed.
    if (isLink ? attempt(() => mustStay(fs, link, target)) : mustStay(fs, link, target)) return;
    if (status?.isDirectory()) for (const { from, to } of carryLinks(fs, link, target)) copyIfAbsent(fs, from, to);
    putLink(services, link, target, isLink ? keepsLink : status !== undefined);
  });
}
