import { join } from 'node:path';
import { pacing } from '../../base/main/pace.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { SkillEntry } from '../channels.ts';
import { headOf } from '../front-matter.ts';
import { originOf } from '../origin.ts';
import { isWithinReach, skillNames } from './folders.ts';
import { leeOrigen, SKILL_FILE, SKILL_FILE_CAP } from './marks.ts';

/** A skill's text; empty when it is missing, over the cap or unreadable. */
export function skillText(fs: FileSystem, skill: string): string {
  const read = readFileBounded(fs, join(skill, SKILL_FILE), SKILL_FILE_CAP);
  return read.ok ? read.text : '';
}

function entryOf(fs: FileSystem, global: string, dir: string): SkillEntry {
  const skill = join(global, dir);
  const { name, description, icon, category } = headOf(skillText(fs, skill));
  return { name: name || dir, desc: description, dir, icon, category, origin: originOf(dir, leeOrigen(fs, skill)) };
}

/** Lists the skills. A few hundred are read in one go when the disk is quick, else with a rest after every few. */
export async function listSkills(context: MainContext): Promise<SkillEntry[]> {
  const { fs, clock } = context.services;
  const global = dataRoot.zuvSkillsDir;
  if (!isWithinReach(context, global)) return [];
  const pause = pacing(clock);
  const skills: SkillEntry[] = [];
  for (const dir of skillNames(fs, global)) {
    await pause();
    skills.push(entryOf(fs, global, dir));
  }
  return skills;
}
