import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { statusOf } from '../../base/main/status.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { catalogText, SKILL_MARKET } from '../catalog.ts';
import type { SkillCreateAnswer } from '../channels.ts';
import { AWAY, prepareSkillsFolder } from './folders.ts';
import { ponOrigen, SKILL_FILE } from './marks.ts';
import { draftFor, publish } from './transfer.ts';

/** Installs a skill of the catalog, whole or not at all. Throws on a failure. */
export function installSkill(context: MainContext, asked: unknown): SkillCreateAnswer {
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
  const draft = draftFor(fs, global);
  try {
    fs.mkdirSync(draft);
    writeFileWhole(fs, join(draft, SKILL_FILE), catalogText(skill));
    ponOrigen(fs, draft, 'importada');
    publish(context, draft, target);
  } catch (failure) {
    attempt(() => fs.rmSync(draft, { recursive: true, force: true }));
    throw failure;
  }
  return { ok: true, folder: skill.name };
}
