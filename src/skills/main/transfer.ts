// How a skill gets into the skills folder and out of one. The folder never holds half a skill: a copy is built beside
// it, and a skill that is deleted first loses its name.
import { basename, dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { DAY } from '../../base/durations.ts';
import { randomHex } from '../../base/ids.ts';
import { copyTreeAsync } from '../../base/main/copy.ts';
import { flushFolderAsync } from '../../base/main/flush.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { removeTreeAsync } from '../../base/main/tree.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { arbolesIguales, lastChangeIn } from './compare.ts';
import { requireReach } from './folders.ts';
import { anchorOutwardLinks } from './outward.ts';

const DRAFT = '.partial-';
const DELETED = '.borrada-';

/** A free name for a draft beside the skills folder. Another application on the same data root takes other names. */
export const draftFor = (fs: FileSystem, skillsFolder: string) => fs.realpathSync(skillsFolder) + DRAFT + randomHex(6);

/** Makes a folder writable. Some tools leave theirs read-only, and it could then be neither marked nor moved. */
function makeWritable(fs: FileSystem, path: string): void {
  const status = fs.lstatSync(path);
  if (status.isDirectory() && ~status.mode & PRIVATE_FOLDER) fs.chmodSync(path, status.mode | PRIVATE_FOLDER);
}

/** Gives a finished skill its name. */
export function publish(context: MainContext, draft: string, target: string): void {
  const { fs } = context.services;
  requireReach(context, dirname(target));
  if (statusOf(fs, target)) throw new Error(`${target} exists`);
  fs.renameSync(draft, target);
}

/**
 * Builds a skill beside the skills folder, and gives it its name once it is whole. A build that does not wait is
 * published in the same step, so that requests which are sent together take effect in their order.
 */
export async function publishSkill(
  context: MainContext,
  target: string,
  build: (draft: string) => void | Promise<void>,
  skillsFolder = dirname(target),
): Promise<void> {
  const { fs } = context.services;
  const draft = draftFor(fs, skillsFolder);
  try {
    const building = build(draft);
    if (building) await building;
    publish(context, draft, target);
  } catch (failure) {
    await attemptAsync(() => removeTreeAsync(fs, draft));
    throw failure;
  }
}

/** Copies a skill, or a part of one, for which `skillsFolder` has to be given. */
export async function copySkill(
  context: MainContext,
  source: string,
  target: string,
  finish: (draft: string) => void | Promise<void> = () => {},
  skillsFolder?: string,
): Promise<void> {
  const { services } = context;
  async function copy(draft: string): Promise<void> {
    await copyTreeAsync(services, source, draft);
    makeWritable(services.fs, draft);
    await finish(draft);
    await attemptAsync(() => anchorOutwardLinks(services.fs, draft, source));
  }
  await publishSkill(context, target, copy, skillsFolder);
  await flushFolderAsync(services, dirname(target));
}

/** Gives new skills their names once all of them lie in a folder that `build` makes. */
async function publishTogether(
  context: MainContext,
  names: Iterable<string>,
  skillsFolder: string,
  build: (draft: string) => Promise<void>,
): Promise<void> {
  const { services } = context;
  const { fs } = services;
  const draft = draftFor(fs, skillsFolder);
  try {
    await build(draft);
    for (const name of names) {
      const target = join(skillsFolder, name);
      // Another application may have brought one meanwhile.
      if (!statusOf(fs, target)) publish(context, join(draft, name), target);
    }
  } finally {
    await attemptAsync(() => removeTreeAsync(fs, draft));
  }
  await flushFolderAsync(services, skillsFolder);
}

/**
 * Copies skills so that all arrive at once or none does: one that had to wait in the skills folder would grow old
 * beside the skill in use, and take its place later.
 */
export async function copyTogether(context: MainContext, skills: { from: string; to: string }[], folder: string) {
  const copies = skills.map(({ from, to }) => ({ from, name: basename(to) }));
  const names = copies.map(({ name }) => name);
  await publishTogether(context, names, folder, async (draft) => {
    context.services.fs.mkdirSync(draft);
    for (const { from, name } of copies) await copySkill(context, from, join(draft, name));
  });
}

/** Copies many small skills of one folder in one go, which keeps the disk busy for a third of the time. */
export async function copyAllOf(
  context: MainContext,
  source: string,
  names: ReadonlySet<string>,
  skillsFolder: string,
): Promise<void> {
  const { services } = context;
  const without = services.fs.readdirSync(source).filter((name) => !names.has(name));
  await publishTogether(context, names, skillsFolder, async (draft) => {
    await copyTreeAsync(services, source, draft, { without });
    for (const path of [draft, ...[...names].map((name) => join(draft, name))]) makeWritable(services.fs, path);
  });
}

/** Takes a skill's name away, and answers where it lies now: at its old place when it cannot be renamed. */
function takeName(fs: FileSystem, skill: string): string {
  const nameless = join(dirname(skill), DELETED + randomHex(6));
  const renamed = attempt(() => {
    fs.renameSync(skill, nameless);
    return nameless;
  });
  return renamed ?? skill;
}

export async function deleteSkill(fs: FileSystem, skill: string): Promise<void> {
  await removeTreeAsync(fs, takeName(fs, skill));
}

/** Deletes a skill of which the skills folder has a copy. One that was changed since `seenAt` stays. */
export async function deleteCopied(fs: FileSystem, skill: string, seenAt: number): Promise<void> {
  const nameless = takeName(fs, skill);
  const changedAt = await attemptAsync(() => lastChangeIn(fs, nameless));
  if (changedAt === seenAt) return removeTreeAsync(fs, nameless);
  if (nameless !== skill) fs.renameSync(nameless, skill);
  throw new Error(`${skill} was changed meanwhile`);
}

function tryRename(context: MainContext, source: string, target: string): boolean {
  const renamed = attempt(() => {
    makeWritable(context.services.fs, source);
    publish(context, source, target);
    return true;
  });
  return renamed ?? false;
}

/** Moves a skill, or rejects with all of it at its old place. No reader ever sees a part of it at the new one. */
export async function mueveSkill(context: MainContext, source: string, target: string): Promise<void> {
  const { fs } = context.services;
  if (tryRename(context, source, target)) return;
  // Most often the target is on another device.
  const seenAt = await lastChangeIn(fs, source);
  await copySkill(context, source, target, async (draft) => {
    if (!(await arbolesIguales(fs, source, draft))) throw new Error(`${source} was changed during its copy`);
  });
  // The copy stays, whatever becomes of the source.
  await attemptAsync(() => deleteCopied(fs, source, seenAt));
}

/** Clears what a deletion that was cut short has left in a skills folder. */
export async function sweepDeleted(fs: FileSystem, skillsFolder: string): Promise<void> {
  for (const name of fs.readdirSync(skillsFolder)) {
    if (name.startsWith(DELETED)) await attemptAsync(() => removeTreeAsync(fs, join(skillsFolder, name)));
  }
}

/** Clears what copies that were cut short have left beside the skills folder. */
export async function sweepDrafts({ fs, clock }: Services, skillsFolder: string): Promise<void> {
  const folder = fs.realpathSync(skillsFolder);
  for (const name of fs.readdirSync(dirname(folder))) {
    if (!name.startsWith(basename(folder) + DRAFT)) continue;
    const draft = join(dirname(folder), name);
    // Another application may be at work on a younger one.
    const isOld = attempt(() => fs.lstatSync(draft).ctimeMs < clock.now() - DAY);
    if (isOld) await attemptAsync(() => removeTreeAsync(fs, draft));
  }
}
