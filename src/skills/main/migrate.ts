import { basename, dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { statusOf } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, isOwn } from '../../workspaces/main/index.ts';
import { mustStay } from '../../workspaces/main/links/symlink.ts';
import { slugDe } from '../names.ts';
import { arbolesIguales, lastChangeIn } from './compare.ts';
import { claudeSkills, esMismoArbol, freeName, ownSkills, prepareSkillsFolder, skillNames } from './folders.ts';
import { renameInText } from './marks.ts';
import { anchorOutwardLinks } from './outward.ts';
import { type Entries, untracked } from './tracked.ts';
import { deleteCopied, mueveSkill, sweepDeleted } from './transfer.ts';

export interface Migration {
  movidas: string[];
  renombradas: { de: string; a: string }[];
  /** The skills that were deleted, because the skills folder has the very same ones. */
  iguales: string[];
  /** The skills that stay where they were. */
  falladas: string[];
}

/** What one of a folder's own skills folders has to give: its skills or, when it is a link, only that. */
interface Offer extends Entries {
  isLink: boolean;
}

interface Job {
  context: MainContext;
  folder: string;
  global: string;
  result: Migration;
}

/** Deletes a skill of which the skills folder has the same one at `place`. */
async function dropTwin({ services: { fs } }: MainContext, source: string, place: string): Promise<boolean> {
  // The user may have linked this very skill there. Deleted as a second one, it would be gone.
  if (esMismoArbol(fs, source, place)) throw new Error(`${place} leads to ${source}`);
  const seenAt = await lastChangeIn(fs, source);
  if (!(await arbolesIguales(fs, source, place))) return false;
  await deleteCopied(fs, source, seenAt);
  return true;
}

async function migrateSkill(job: Job, offer: Offer, name: string): Promise<void> {
  const { context, folder, global, result } = job;
  const { fs } = context.services;
  const source = join(offer.folder, name);
  if (mustStay(fs, source, global)) throw new Error(`${source} holds the skills folder`);
  await attemptAsync(() => anchorOutwardLinks(fs, source, source, offer.names));
  if (!statusOf(fs, join(global, name))) {
    await mueveSkill(context, source, join(global, name));
    result.movidas.push(name);
    return;
  }
  const own = `${name}-${slugDe(folder)}`;
  // One of them may have come from here: a move was cut short, or a backup has brought it back.
  const renamed = skillNames(fs, global).filter((one) => one === own || one.startsWith(`${own}-`));
  for (const known of [name, ...renamed]) {
    if (known !== name) renameInText(fs, source, known);
    if (await dropTwin(context, source, join(global, known))) return void result.iguales.push(name);
  }
  const other = freeName(context, global, name, folder);
  // Before the move, so that one that is cut short is known again.
  renameInText(fs, source, other);
  await mueveSkill(context, source, join(global, other));
  result.renombradas.push({ de: name, a: other });
}

function offerOf(context: MainContext, folder: string, own: string, global: string): Offer | undefined {
  const { fs, folders } = context.services;
  const status = statusOf(fs, own);
  if (!status || esMismoArbol(fs, own, global)) return undefined;
  // Behind a link that leads out, they are another project's.
  if (!isOwn(context, folder, dirname(own))) return undefined;
  // The home may be a workspace too. Its library has a way of its own, and is in use until the link to `global` stands.
  if (esMismoArbol(fs, dirname(own), dirname(claudeSkills(folders.home)))) return undefined;
  if (status.isSymbolicLink()) return { folder: dirname(own), names: [basename(own)], isLink: true };
  return status.isDirectory() ? { folder: own, names: skillNames(fs, own), isLink: false } : undefined;
}

async function take(job: Job, offer: Offer): Promise<void> {
  const { fs } = job.context.services;
  const { folder: own, names, isLink } = offer;
  if (isLink) return names.forEach((name) => void fs.unlinkSync(join(own, name)));
  // What cannot be taken away from here would be copied again and again.
  const canGive = attempt(() => fs.accessSync(own, fs.constants.W_OK) ?? true);
  if (!canGive) return void job.result.falladas.push(...names);
  await sweepDeleted(fs, own);
  for (const name of names) {
    // Both of a folder's skills folders may be one, by a link.
    if (!statusOf(fs, join(own, name))) continue;
    await migrateSkill(job, offer, name).catch(() => void job.result.falladas.push(name));
  }
  // Only when nothing has stayed in it.
  if (own === claudeSkills(job.folder)) attempt(() => fs.rmdirSync(own));
}

/** What may leave a folder for the skills folder. */
async function freeOffers(context: MainContext, folder: string, global: string): Promise<Offer[]> {
  const offers = ownSkills(folder).flatMap((own) => attempt(() => offerOf(context, folder, own, global)) ?? []);
  const free = await untracked(context.services, offers);
  return offers.map((offer) => ({
    ...offer,
    names: offer.names.filter((name) => free.has(join(offer.folder, name))),
  }));
}

/** The names of the skills that `migraSkillsAGlobal` would take out of a folder. */
export async function movableSkills(context: MainContext, folder: string): Promise<string[]> {
  const offers = await freeOffers(context, folder, dataRoot.zuvSkillsDir);
  return offers.flatMap(({ isLink, names }) => (isLink ? [] : names));
}

/**
 * Moves the skills that lie in a folder into the global one. Those that git tracks stay: a project's team shares them,
 * and Claude Code finds them there. Never rejects.
 */
export async function migraSkillsAGlobal(context: MainContext, folder: string, global: string): Promise<Migration> {
  const result: Migration = { movidas: [], renombradas: [], iguales: [], falladas: [] };
  if (!folder || !prepareSkillsFolder(context, global)) return result;
  for (const offer of await freeOffers(context, folder, global)) {
    await attemptAsync(() => take({ context, folder, global, result }, offer));
  }
  return result;
}
