import { dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { statusOf } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { mustStay } from '../../workspaces/main/links/symlink.ts';
import { slugDe } from '../names.ts';
import { arbolesIguales, lastChangeIn } from './compare.ts';
import { claudeSkills, esMismoArbol, freeName, ownSkills, prepareSkillsFolder, skillNames } from './folders.ts';
import { renameInText } from './marks.ts';
import { anchorOutwardLinks } from './outward.ts';
import { deleteCopied, mueveSkill, sweepDeleted } from './transfer.ts';

export interface Migration {
  movidas: string[];
  renombradas: { de: string; a: string }[];
  /** Deleted, because the skills folder has the very same ones. */
  iguales: string[];
  /** They stay where they were. */
  falladas: string[];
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

async function migrateSkill({ context, folder, global, result }: Job, source: string, name: string): Promise<void> {
  const { fs } = context.services;
  if (mustStay(fs, source, global)) throw new Error(`${source} holds the skills folder`);
  await attemptAsync(() => anchorOutwardLinks(fs, source, source));
  if (!statusOf(fs, join(global, name))) {
    await mueveSkill(context, source, join(global, name));
    result.movidas.push(name);
    return;
  }
  const own = `${name}-${slugDe(folder)}`;
  // One of them may have come from here: a move was cut short, or git has brought its files back.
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

async function migrateFrom(job: Job, own: string): Promise<void> {
  const { context, global, result } = job;
  const { fs, folders } = context.services;
  const status = statusOf(fs, own);
  if (!status || esMismoArbol(fs, own, global)) return;
  // The home may be a workspace too. Its library has a way of its own, and is in use until the link to `global` stands.
  if (esMismoArbol(fs, dirname(own), dirname(claudeSkills(folders.home)))) return;
  if (status.isSymbolicLink()) return fs.unlinkSync(own);
  if (!status.isDirectory()) return;

  const names = skillNames(fs, own);
  // What cannot be taken away from here would be copied again and again.
  const canGive = attempt(() => fs.accessSync(own, fs.constants.W_OK) ?? true);
  if (!canGive) return void result.falladas.push(...names);
  await sweepDeleted(fs, own);
  for (const name of names) {
    await migrateSkill(job, join(own, name), name).catch(() => void result.falladas.push(name));
  }
  // Only when nothing has stayed in it.
  if (own === claudeSkills(job.folder)) attempt(() => fs.rmdirSync(own));
}

/** Moves the skills that lie in a folder into the global one. Never rejects. */
export async function migraSkillsAGlobal(context: MainContext, folder: string, global: string): Promise<Migration> {
  const result: Migration = { movidas: [], renombradas: [], iguales: [], falladas: [] };
  if (!folder || !prepareSkillsFolder(context, global)) return result;
  for (const own of ownSkills(folder)) await attemptAsync(() => migrateFrom({ context, folder, global, result }, own));
  return result;
}
