import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { existingRealPath, statusOf } from '../../../base/main/status.ts';
import { copyIfAbsent } from '../../../base/main/write.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { SET_ASIDE } from './names.ts';

/** Answers the new path. */
export function setAside({ fs, clock }: Services, path: string): string {
  let time = clock.now();
  while (statusOf(fs, `${path}${SET_ASIDE}${time}`)) time++;
  const aside = `${path}${SET_ASIDE}${time}`;
  fs.renameSync(path, aside);
  return aside;
}

/** True when the place leads to the target already, or holds it: then moving the place would take the target along. */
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

/** Makes `link` a link to the folder `target`, keeping what was there. It copies without waiting, and never throws. */
export function ensureSymlink({ services }: MainContext, link: string, target: string): void {
  const { fs } = services;
  attempt(() => {
    fs.mkdirSync(target, { recursive: true });
    fs.mkdirSync(dirname(link), { recursive: true });
    const status = statusOf(fs, link);
    if (status?.isSymbolicLink()) {
      if (attempt(() => mustStay(fs, link, target))) return;
      fs.unlinkSync(link);
    } else if (status) {
      if (mustStay(fs, link, target)) return;
      if (status.isDirectory()) for (const { from, to } of carryLinks(fs, link, target)) copyIfAbsent(fs, from, to);
      setAside(services, link);
    }
    fs.symlinkSync(target, link, 'dir');
  });
}
