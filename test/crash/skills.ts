/*
 * These acts move, import, link, seed, install and delete skills. Some call the skills functions
 * directly, while those made by `asking` register the handlers and go through a channel, as a page
 * would. Where a folder for a project is needed it is `app` under the world's root.
 */
import { join } from 'node:path';
import type { FileSystem } from '../../src/base/main/services.ts';
import {
  ensureGlobalSkills,
  ensureWorkspaceSkills,
  importaSkillsAGlobal,
  register,
} from '../../src/skills/main/index.ts';
import { seedSkills } from '../../src/skills/main/seeding.ts';
import { dataRoot } from '../../src/workspaces/main/index.ts';
import type { CrashAct } from '../crash.ts';
import { systemError } from '../faults.ts';

const app = (context: Parameters<CrashAct>[0]) => join(context.world.root, 'app');

export const moveFromWorkspace: CrashAct = async (context, arm) => {
  arm();
  await ensureWorkspaceSkills(context, app(context));
  return true;
};

export const moveAcrossDevices: CrashAct = (context, arm) => {
  const { fs } = context.services;
  const inApp = (path: unknown) => String(path).startsWith(app(context));
  // Fails as a rename between two file systems does when just one end lies in the app folder. From
  // `<root>/app/x` to `<root>/y` the checks give true and false, so it throws; with both ends
  // inside, or both outside, the real rename runs.
  const renameSync: FileSystem['renameSync'] = (from, to) => {
    if (inApp(from) !== inApp(to)) throw systemError('EXDEV');
    fs.renameSync(from, to);
  };
  // The replacement has to be in place before `moveFromWorkspace` runs. `fs` still names the
  // original object, so `renameSync` above does not call itself, and every other key is read from
  // the original.
  context.services.fs = new Proxy(fs, { get: (_, key) => (key === 'renameSync' ? renameSync : Reflect.get(fs, key)) });
  return moveFromWorkspace(context, arm);
};

export const importProject: CrashAct = async (context, arm) => {
  arm();
  const { copiadas } = await importaSkillsAGlobal(context, app(context), dataRoot.zuvSkillsDir);
  // An import that copies nothing counts as not done.
  return copiadas.length > 0;
};

export const linkLibrary: CrashAct = async (context, arm) => {
  arm();
  await ensureGlobalSkills(context, context.world.root);
  return true;
};

export const seed: CrashAct = async (context, arm) => {
  arm();
  await seedSkills(context, []);
  return true;
};

const asking =
  (channel: string, files?: object[]): CrashAct =>
  async (context, arm) => {
    // The handlers must be registered before `invoke` can reach them. Doing it ahead of `arm`
    // keeps registration out of the step.
    register(context);
    arm();
    return ((await context.invoke(channel, { name: 'debugger', files })) as { ok: boolean }).ok;
  };

export const install = asking('skill:create');
export const receive = asking('skills:install', [
  { p: 'SKILL.md', c: '---\nname: pdf\n---\n' },
  { p: 'bin/run', c: 'ours' },
]);
export const remove = asking('skill:delete');
