import { basename, dirname, join } from 'node:path';
import { type Answer, attempt, attemptAsync, messageOf, type Refusal } from '../../base/answer.ts';
import { pacing } from '../../base/main/pace.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { catalogText, SKILL_MARKET } from '../catalog.ts';
import type { SkillCreateAnswer, SkillEntry, SkillOrigin } from '../channels.ts';
import { headOf, withCategory } from '../front-matter.ts';
import { isSkillName } from '../names.ts';
import { originOf, ZUV_MANAGED_SKILLS, ZUV_SKILLS_PROPIAS } from '../origin.ts';
import { AWAY, isWithinReach, prepareSkillsFolder, requireReach, skillNames } from './folders.ts';
import { installReceived, packSkill } from './gifts.ts';
import { inTurn } from './library.ts';
import { asBytes, editText, leeOrigen, ponOrigen, SKILL_FILE, SKILL_FILE_CAP } from './marks.ts';
import { deleteSkill, publishSkill } from './transfer.ts';

/** Installs a skill of the catalog, whole or not at all. Rejects on a failure. */
async function installSkill(context: MainContext, asked: unknown): Promise<SkillCreateAnswer> {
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

/** Empty when it is missing, over the cap or unreadable. */
function skillText(fs: FileSystem, skill: string): string {
  const read = readFileBounded(fs, join(skill, SKILL_FILE), SKILL_FILE_CAP);
  return read.ok ? read.text : '';
}

function entryOf(fs: FileSystem, global: string, dir: string): SkillEntry {
  const skill = join(global, dir);
  const { name, description, icon, category } = headOf(skillText(fs, skill));
  return { name: name || dir, desc: description, dir, icon, category, origin: originOf(dir, leeOrigen(fs, skill)) };
}

/** A few hundred small files are read in one go when the disk is quick, else with a rest after every few. */
async function listSkills(context: MainContext): Promise<SkillEntry[]> {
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

const INVALID_NAME = 'nombre de skill inválido';
const ALWAYS_OWN = 'esta skill se escribio para la app: siempre es propia';
const ALWAYS_IMPORTED = 'esta skill viene de un proyecto de terceros y la repone el arranque: siempre es importada';

function skillsFolder(context: MainContext): string {
  requireReach(context, dataRoot.zuvSkillsDir);
  return dataRoot.zuvSkillsDir;
}

function skillAt(context: MainContext, name: unknown): string {
  const text = String(name ?? '');
  if (!isSkillName(text)) throw new Error(INVALID_NAME);
  return join(skillsFolder(context), text);
}

function setCategory(context: MainContext, name: unknown, category: unknown): Answer {
  const { fs } = context.services;
  const file = join(skillAt(context, name), SKILL_FILE);
  const read = readFileBounded(fs, file, SKILL_FILE_CAP);
  if (!read.ok) return { ok: false, error: read.reason === 'enoent' ? 'SKILL.md not found' : read.reason };
  const label = asBytes(String(category ?? '').trim());
  // Through a link, so that the one text behind it stays one.
  editText(fs, fs.realpathSync(file), (text) => withCategory(text, label));
  return { ok: true };
}

/** Some disks ignore case, so the request may mean a skill whose name is written differently. */
function entryNamed(fs: FileSystem, folder: string, name: string): string {
  const entries = fs.readdirSync(folder);
  if (entries.includes(name)) return name;
  return entries.find((entry) => entry.toLowerCase() === name.toLowerCase()) ?? name;
}

function setOrigin(context: MainContext, asked: unknown, origin: unknown): Answer<{ origen: SkillOrigin }> {
  const { fs } = context.services;
  const skill = skillAt(context, asked);
  const name = entryNamed(fs, dirname(skill), basename(skill));
  if (ZUV_SKILLS_PROPIAS.has(name)) return { ok: false, error: ALWAYS_OWN };
  if (ZUV_MANAGED_SKILLS.has(name)) return { ok: false, error: ALWAYS_IMPORTED };
  return ponOrigen(fs, join(dirname(skill), name), origin);
}

/** Its first step runs at once, so requests that are sent together take effect in their order. */
async function answered<A>(work: () => A | Promise<A>): Promise<A | Refusal> {
  try {
    return await work();
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}

export function registerSkillChannels(context: MainContext): void {
  const { registry, services } = context;
  const { fs } = services;
  registry.handle('skills:list', async () => (await attemptAsync(() => listSkills(context))) ?? []);
  registry.handle('skill:read', ({ skillDir }) => attempt(() => skillText(fs, skillAt(context, skillDir))) ?? '');
  registry.handle('skill:create', ({ name }) => answered(() => installSkill(context, name)));
  registry.handle('skill:delete', ({ name }) =>
    answered(async () => {
      await deleteSkill(fs, skillAt(context, name));
      return { ok: true as const };
    }),
  );
  registry.handle('skill:setCategory', ({ name, category }) => answered(() => setCategory(context, name, category)));
  registry.handle('skill:setOrigin', ({ name, origin }) => answered(() => setOrigin(context, name, origin)));
  registry.handle('skills:pack', ({ skillDir }) => answered(() => packSkill(context, skillDir)));
  registry.handle('skills:install', (skill) => answered(() => inTurn(context, () => installReceived(context, skill))));
}
