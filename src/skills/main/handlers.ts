import { basename, dirname, join } from 'node:path';
import { type Answer, attempt, attemptAsync, messageOf, type Refusal } from '../../base/answer.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { SkillOrigin } from '../channels.ts';
import { withCategory } from '../front-matter.ts';
import { isSkillName } from '../names.ts';
import { ZUV_MANAGED_SKILLS, ZUV_SKILLS_PROPIAS } from '../origin.ts';
import { requireReach } from './folders.ts';
import { installReceived, packSkill } from './gifts.ts';
import { installSkill } from './install.ts';
import { inTurn } from './library.ts';
import { listSkills, skillText } from './list.ts';
import { asBytes, editText, ponOrigen, SKILL_FILE, SKILL_FILE_CAP } from './marks.ts';
import { deleteSkill } from './transfer.ts';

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

/** The skill's name as the disk has it. Some disks ignore case, so a request may write it differently. */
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

/** Does the work, and answers a failure. Its first step runs at once, so requests take effect in their order. */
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
