// A skill as it travels to another person: real texts only, and in a folder of its own over there.
import { dirname, join } from 'node:path';
import { type Answer, attemptAsync, codeOf, messageOf } from '../../base/answer.ts';
import { recordsOf, textOf } from '../../base/json.ts';
import { flushFolderAsync } from '../../base/main/flush.ts';
import { type Pause, pacing } from '../../base/main/pace.ts';
import { readFileBounded, readFileBufBounded } from '../../base/main/read.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { ReceivedSkill, SkillInstallAnswer, SkillPack, SkillPackFile } from '../channels.ts';
import { isSkillName } from '../names.ts';
import { ZUV_MANAGED_SKILLS } from '../origin.ts';
import { AWAY, prepareSkillsFolder, requireReach } from './folders.ts';
import { ponOrigen, SKILL_FILE, SKILL_FILE_CAP } from './marks.ts';
import { publishSkill } from './transfer.ts';

const FILE_MAX = 512 * KiB;
/** The most bytes of all files together, and of their list as JSON. */
const PACK_MAX = 1.5 * MiB;
/** The number of files from which no further folder is entered. */
const ENOUGH_FILES = 200;
const NAME_MAX = 80;

const NO_TEXTS = 'la skill no tiene ficheros de texto';

/**
 * How the disk refuses names that it can never hold: too long, one file below another, or with signs that it does not
 * know, as external drives know no colon.
 */
const NEVER = new Set(['ENAMETOOLONG', 'ENOTDIR', 'EISDIR', 'EEXIST', 'EINVAL', 'EILSEQ', 'ERR_INVALID_ARG_VALUE']);

const unusable = (error: string) => ({ ok: false as const, error, isUnusable: true as const });

interface Packing {
  fs: FileSystem;
  pause: Pause;
  files: SkillPackFile[];
  size: number;
  /** Whether something stays behind. */
  partial: boolean;
}

async function packFolder(packing: Packing, folder: string, path: string): Promise<void> {
  const { fs, pause } = packing;
  const entries = fs.readdirSync(folder, { withFileTypes: true }).filter(({ name }) => !name.startsWith('.'));
  // A skill without it is none, so no other file takes its room.
  if (!path) entries.sort((one, other) => Number(other.name === SKILL_FILE) - Number(one.name === SKILL_FILE));
  for (const entry of entries) {
    await pause();
    const place = join(folder, entry.name);
    if (entry.isDirectory() && packing.files.length < ENOUGH_FILES) {
      await packFolder(packing, place, `${path}${entry.name}/`);
      continue;
    }
    const bytes = entry.isFile() ? readFileBufBounded(fs, place, FILE_MAX) : null;
    if (!bytes || bytes.includes(0)) {
      packing.partial = true;
      continue;
    }
    packing.size += bytes.length;
    if (packing.size > PACK_MAX) break;
    packing.files.push({ p: path + entry.name, c: bytes.toString('utf8') });
  }
}

/** Takes as many of the first files as the list has room for once it is JSON. */
function fitting(files: SkillPackFile[]): SkillPackFile[] {
  let size = '[]'.length;
  const end = files.findIndex((file) => {
    size += Buffer.byteLength(JSON.stringify(file)) + ','.length;
    return size > PACK_MAX;
  });
  return end < 0 ? files : files.slice(0, end);
}

export async function packSkill(
  context: MainContext,
  name: unknown,
): Promise<Answer<SkillPack & { partial: boolean }>> {
  const { fs, clock } = context.services;
  const skillDir = textOf(name);
  const global = dataRoot.zuvSkillsDir;
  requireReach(context, global);
  const skill = join(global, skillDir);
  if (!isSkillName(skillDir) || !statusOf(fs, skill)?.isDirectory()) {
    return { ok: false, error: 'skill no encontrada' };
  }
  const packing: Packing = { fs, pause: pacing(clock), files: [], size: 0, partial: false };
  await packFolder(packing, skill, '');
  if (packing.files.length === 0) return { ok: false, error: NO_TEXTS };
  if (packing.files[0]?.p !== SKILL_FILE)
    return { ok: false, error: `la skill no tiene un ${SKILL_FILE} que se pueda enviar` };
  const files = fitting(packing.files);
  if (files.length === 0) return { ok: false, error: 'la skill es demasiado grande para compartirla' };
  const partial = packing.partial || packing.size > PACK_MAX || files.length < packing.files.length;
  return { ok: true, name: skillDir.toLowerCase(), files, partial };
}

/** Where a received file may lie in its skill; undefined when nowhere. The sender decides on no hidden file. */
function placeIn(path: string): string | undefined {
  const place = path.replaceAll('\\', '/');
  const isOutside = place.includes('..') || /^[a-z]:/i.test(place);
  return isOutside || place.split('/').some((name) => name === '' || name.startsWith('.')) ? undefined : place;
}

/** The received texts by their places. */
function textsOf(files: unknown): Map<string, string> {
  const texts = new Map<string, string>();
  for (const { p, c } of recordsOf(files)) {
    const place = placeIn(textOf(p));
    if (place) texts.set(place, textOf(c));
  }
  return texts;
}

async function writeTexts(services: Services, draft: string, texts: Map<string, string>): Promise<void> {
  const { promises } = services.fs;
  const folders = new Set([draft]);
  for (const [place, text] of texts) {
    const file = join(draft, place);
    await promises.mkdir(dirname(file), { recursive: true });
    await promises.writeFile(file, text, { flush: true });
    for (let folder = dirname(file); !folders.has(folder); folder = dirname(folder)) folders.add(folder);
  }
  for (const folder of folders) await flushFolderAsync(services, folder);
}

function slugOf(name: unknown): string {
  const slug = textOf(name)
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '-');
  return slug.replace(/^-+|-+$/g, '').slice(0, NAME_MAX);
}

/** Installs a skill that another person sent, whole or not at all, and never in another one's place. */
export async function installReceived(
  context: MainContext,
  { name, files, again }: ReceivedSkill,
): Promise<SkillInstallAnswer> {
  const { services } = context;
  const { fs } = services;
  const global = dataRoot.zuvSkillsDir;
  if (!global) return { ok: false, error: 'sin carpeta de skills' };
  const slug = slugOf(name);
  if (!slug) return unusable('nombre inválido');
  const texts = textsOf(files);
  if (texts.size === 0) return unusable(NO_TEXTS);
  if (!prepareSkillsFolder(context, global)) return { ok: false, error: AWAY };

  const holdsAll = (dir: string) =>
    [...texts].every(([place, text]) => {
      const read = readFileBounded(fs, join(global, dir, place), SKILL_FILE_CAP);
      return read.ok && read.text === text;
    });
  let dir = slug;
  // The next start would put the application's own skill in its place.
  for (let number = 2; ZUV_MANAGED_SKILLS.has(dir) || statusOf(fs, join(global, dir)); number++) {
    if (again && holdsAll(dir)) return { ok: true, dir };
    dir = `${slug}-${number}`;
  }
  let refusal: string | undefined;
  try {
    await publishSkill(context, join(global, dir), async (draft) => {
      await writeTexts(services, draft, texts).catch((failure: unknown) => {
        refusal = codeOf(failure);
        throw failure;
      });
      ponOrigen(fs, draft, 'importada');
    });
  } catch (failure) {
    if (NEVER.has(refusal ?? '')) return unusable(messageOf(failure));
    throw failure;
  }
  await attemptAsync(() => flushFolderAsync(services, global));
  return { ok: true, dir };
}
