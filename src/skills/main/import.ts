import { join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { statusOf } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { arbolesIguales } from './compare.ts';
import { esMismoArbol, freeName, ownSkills, prepareSkillsFolder, skillNames } from './folders.ts';
import { ponOrigen, renameInText } from './marks.ts';
import { anchorOutwardLinks } from './outward.ts';
import { copySkill } from './transfer.ts';

export interface SkillImport {
  copiadas: string[];
  renombradas: { de: string; a: string }[];
  /** Not copied, because the skills folder has the very same ones. */
  iguales: string[];
  falladas: string[];
  /** Copied, but their origin could not be marked. */
  sinMarcar: string[];
}

interface Job {
  context: MainContext;
  project: string;
  global: string;
  result: SkillImport;
}

async function importSkill(job: Job, folder: string, name: string, coming: string[]): Promise<void> {
  const { context, project, global, result } = job;
  const { fs } = context.services;
  const source = join(folder, name);
  const isTaken = statusOf(fs, join(global, name)) !== undefined;
  if (isTaken && (await arbolesIguales(fs, source, join(global, name)))) {
    result.iguales.push(name);
    return;
  }
  const own = isTaken ? freeName(context, global, name, project) : name;
  let isMarked = false;
  await copySkill(context, source, join(global, own), async (draft) => {
    await attemptAsync(() => anchorOutwardLinks(fs, draft, source, coming));
    if (isTaken) renameInText(fs, draft, own);
    const mark = () => ponOrigen(fs, draft, 'importada').ok;
    isMarked = mark() || mark();
  });
  if (!isMarked) result.sinMarcar.push(own);
  if (isTaken) result.renombradas.push({ de: name, a: own });
  else result.copiadas.push(name);
}

/** Copies a project's skills into the global folder and leaves the project as it is. Never rejects. */
export async function importSkills(context: MainContext, project: string, global: string): Promise<SkillImport> {
  const { fs } = context.services;
  const result: SkillImport = { copiadas: [], renombradas: [], iguales: [], falladas: [], sinMarcar: [] };
  if (!project || !prepareSkillsFolder(context, global)) return result;
  for (const folder of ownSkills(project)) {
    const names = attempt(() => (esMismoArbol(fs, folder, global) ? [] : skillNames(fs, folder))) ?? [];
    for (const name of names) {
      const work = () => importSkill({ context, project, global, result }, folder, name, names);
      await work().catch(() => void result.falladas.push(name));
    }
  }
  return result;
}
