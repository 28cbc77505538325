// Links in a skill that lead to what does not come along, such as to the documents of its project.
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { isAtOrBelow } from '../../base/paths.ts';

const DRAFT = '.partial';

/**
 * Makes the links that lead out of a skill absolute, because a relative one leads nowhere from another skills folder.
 * `skill` is the skill itself or a copy of it, `original` its place, and `coming` are the entries of that skills folder
 * that come along: all, unless given.
 */
export async function anchorOutwardLinks(
  fs: FileSystem,
  skill: string,
  original: string,
  coming?: readonly string[],
): Promise<void> {
  const { promises } = fs;
  const skillsFolder = await promises.realpath(dirname(original));

  function comesAlong(target: string): boolean {
    const [name = ''] = relative(skillsFolder, target).split(sep);
    return isAtOrBelow(target, skillsFolder) && (!coming || !name || coming.includes(name));
  }

  async function anchor(link: string): Promise<void> {
    const text = await promises.readlink(link);
    const place = join(skillsFolder, basename(original), link.slice(skill.length));
    const target = resolve(dirname(place), text);
    if (isAbsolute(text) || comesAlong(target) || !fs.existsSync(target)) return;
    await promises.symlink(target, link + DRAFT);
    await promises.rename(link + DRAFT, link);
  }

  const entries = await promises.readdir(skill, { withFileTypes: true, recursive: true });
  for (const entry of entries) {
    if (entry.isSymbolicLink()) await attemptAsync(() => anchor(join(entry.parentPath, entry.name)));
  }
}
