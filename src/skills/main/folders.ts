import { join, resolve } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { statusOf, unlessAbsent } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, rootIsThere, zuvPaths } from '../../workspaces/main/index.ts';
import { claudeFolder } from '../../workspaces/main/links/names.ts';
import { isSkillName, nombreLibre, slugDe } from '../names.ts';

export const AWAY = 'La carpeta de skills no está disponible.';

/** Where Claude Code keeps skills: the user's own below the home, a project's below its folder. */
export const claudeSkills = (folder: string) => join(claudeFolder(folder), 'skills');

/** Where a workspace or a project may have skills of its own. */
export const ownSkills = (folder: string) => [zuvPaths(folder).skills, claudeSkills(folder)];

/** The real folders of a skills folder, in the order of its listing. */
export function skillNames(fs: FileSystem, folder: string): string[] {
  const entries = fs.readdirSync(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory() && isSkillName(entry.name)).map(({ name }) => name);
}

/**
 * Whether two paths lead to one folder, by links or by mounts. It throws when it cannot tell: taken for another folder,
 * the skills folder would be cleared of its own skills.
 */
export function esMismoArbol(fs: FileSystem, a: string, b: string): boolean {
  const [one, other] = [a, b].map((path) => unlessAbsent(() => fs.statSync(path)));
  return one !== undefined && one.dev === other?.dev && one.ino === other.ino;
}

/** Whether Claude Code finds a skills folder from a working folder as its user's own. */
export function isFoundFrom({ services: { fs, env, folders } }: MainContext, folder: string, global: string): boolean {
  // The user may have it look elsewhere, where we make no link. It takes a relative path from its working folder.
  const library = resolve(folder, env.CLAUDE_CONFIG_DIR || claudeFolder(folders.home), 'skills');
  return attempt(() => esMismoArbol(fs, library, global)) ?? false;
}

/** A free name for a skill that comes from `folder` while the skills folder has another one of its name. */
export function freeName(
  { services: { fs, clock } }: MainContext,
  global: string,
  name: string,
  folder: string,
): string {
  return nombreLibre(name, slugDe(folder), clock.now(), (other) => statusOf(fs, join(global, other)) !== undefined);
}

/** Whether a skills folder can be used: not one in a data root that is away. A root that is being adopted is there. */
export function isWithinReach(context: MainContext, global: string): boolean {
  return global !== '' && (global !== dataRoot.zuvSkillsDir || rootIsThere(context));
}

export function requireReach(context: MainContext, global: string): void {
  if (!isWithinReach(context, global)) throw new Error(AWAY);
}

/** Makes the skills folder if need be, but never the folders above it: they are missing while their drive is away. */
export function prepareSkillsFolder(context: MainContext, global: string): boolean {
  const { fs } = context.services;
  if (!isWithinReach(context, global)) return false;
  attempt(() => fs.mkdirSync(global));
  return attempt(() => fs.statSync(global).isDirectory()) ?? false;
}
