import { join } from 'node:path';
import { statusOf } from '../../base/main/status.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { catalogText, SKILL_MARKET } from '../catalog.ts';
import type { SkillCreateAnswer } from '../channels.ts';
import { AWAY, prepareSkillsFolder } from './folders.ts';
import { ponOrigen, SKILL_FILE } from './marks.ts';
import { publishSkill } from './transfer.ts';

/** Installs a skill of the catalog, whole or not at all. Rejects on a failure. */
export async function installSkill(context: MainContext, asked: unknown): Promise<SkillCreateAnswer> {
  const { fs } = context.services;
  const key = String(asked ?? '')
    .trim()
    .toLowerCase();
  const skill = SKILL_MARKET.find(({ name }) => name === key);
  if (!skill) return { ok: false, error: 'unknown skill' };

  const global = dataRoot.zuvSkillsDir;
  const target = join(global, skill.name);
  if (!prepareSkillsFolder(context, global)) throw new Error(AWAY);
  if (statusOf(fs, target)) return { ok: false, exists: true };
  await publishSkill(context, target, (draft) => {
    fs.mkdirSync(draft);
    writeFileWhole(fs, join(draft, SKILL_FILE), catalogText(skill));
    ponOrigen(fs, draft, 'importada');
  });
  return { ok: true, folder: skill.name };
}
