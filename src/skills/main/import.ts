import { join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { leadsInto } from '../../base/main/real-path.ts';
import { statusOf } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { arbolesIguales } from './compare.ts';
import { esMismoArbol, freeName, isFoundFrom, ownSkills, prepareSkillsFolder, skillNames } from './folders.ts';
import { ponOrigen, renameInText } from './marks.ts';
import { anchorOutwardLinks } from './outward.ts';
import { copySkill } from './transfer.ts';

export interface SkillImport {
  copiadas: string[];
  renombradas: { de: string; a: string }[];
  /** The skills that were not copied, because the skills folder has the very same ones. */
  iguales: string[];
  falladas: string[];
  /** The skills that were copied, but whose origin could not be marked. */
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
  const { zuvSkillsDir } = dataRoot;
  // A workspace needs none that everybody has.
  const places = isFoundFrom(context, project, zuvSkillsDir) ? [global, zuvSkillsDir] : [global];
  for (const folder of new Set(places)) {
    if (folder && (await arbolesIguales(fs, source, join(folder, name)))) return void result.iguales.push(name);
  }
  const isTaken = statusOf(fs, join(global, name)) !== undefined;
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

/** Copies a project's skills into another skills folder and leaves the project as it is. Never rejects. */
export async function importSkills(context: MainContext, project: string, global: string): Promise<SkillImport> {
  const { fs } = context.services;
  const result: SkillImport = { copiadas: [], renombradas: [], iguales: [], falladas: [], sinMarcar: [] };
  if (!project || !prepareSkillsFolder(context, global)) return result;
  // A link that leads out could bring the user's whole home for skills.
  const isOffered = (folder: string) => leadsInto(fs, folder, project) && !esMismoArbol(fs, folder, global);
  for (const folder of ownSkills(project)) {
    const names = attempt(() => (isOffered(folder) ? skillNames(fs, folder) : [])) ?? [];
    for (const name of names) {
      const work = () => importSkill({ context, project, global, result }, folder, name, names);
      await work().catch(() => void result.falladas.push(name));
    }
  }
  return result;
}
