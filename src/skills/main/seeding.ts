// Brings the application's own skills to the folders where the agents' programs look for theirs. A start that finds them
// there writes nothing.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { type Pause, pacing } from '../../base/main/pace.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { ZUV_MANAGED_SKILLS } from '../origin.ts';
import { waits } from '../waits.ts';
import { arbolesIguales } from './compare.ts';
import { digestOf, rememberOurs } from './digest.ts';
import { claudeSkills, esMismoArbol, ownSkills, requireReach, skillNames } from './folders.ts';
import { inTurn } from './library.ts';
import { copyManaged } from './managed.ts';
import { RETIRADOS, type Retired, removeRetired } from './retired.ts';
import { isRepository } from './tracked.ts';
import { copyAllOf, copySkill, sweepDrafts } from './transfer.ts';

interface Bundle {
  folder: string;
  names: string[];
  /** The digests of the managed ones. */
  managed: ReadonlyMap<string, string>;
  /** The digests of all that we ever put in a skills folder. */
  ours: ReadonlySet<string>;
  retired: readonly Retired[];
}

interface Copy {
  from: string;
  to: string;
}

const bundleOf = ({ folders }: Services) => join(folders.application, 'skills');

/** The skills in a folder that are not, byte for byte, what the application itself puts there. */
export async function foreignSkills({ services }: MainContext, folder: string, names: string[]): Promise<string[]> {
  const { fs } = services;
  const foreign: string[] = [];
  // One that cannot be examined, as behind a link that leads in a circle, is not ours.
  const mayBeThere = (place: string) => attempt(() => statusOf(fs, place) === undefined) !== true;
  for (const name of names) {
    const places = ownSkills(folder).map((own) => join(own, name));
    const same = places.filter(mayBeThere).map((place) => arbolesIguales(fs, place, join(bundleOf(services), name)));
    if (!(await Promise.all(same)).every(Boolean)) foreign.push(name);
  }
  return foreign;
}

async function openBundle(context: MainContext, retired: readonly Retired[]): Promise<Bundle | undefined> {
  const { fs } = context.services;
  const folder = bundleOf(context.services);
  if (!fs.existsSync(folder)) return undefined;
  const names = skillNames(fs, folder);
  const managed = new Map<string, string>();
  for (const name of names.filter((one) => ZUV_MANAGED_SKILLS.has(one))) {
    managed.set(name, await digestOf(fs, join(folder, name)));
  }
  return { folder, names, managed, ours: rememberOurs(context, managed.values()), retired };
}

/** What `to` lacks of `from`. Whatever has a name there is the user's. */
async function lackingIn(fs: FileSystem, from: string, to: string, pause: Pause): Promise<Copy[]> {
  await pause();
  if (!statusOf(fs, to)) return [{ from, to }];
  if (![from, to].every((path) => attempt(() => fs.statSync(path).isDirectory()))) return [];
  const lacking: Copy[] = [];
  for (const name of fs.readdirSync(from)) {
    lacking.push(...(await lackingIn(fs, join(from, name), join(to, name), pause)));
  }
  return lacking;
}

async function dueAt({ fs }: Services, bundle: Bundle, name: string, to: string, pause: Pause): Promise<Copy[]> {
  const from = join(bundle.folder, name);
  const wanted = bundle.managed.get(name);
  if (!wanted) return lackingIn(fs, from, to, pause);
  // Many users link their skills from one agent's folder to the other's.
  const found = await attemptAsync(() => digestOf(fs, fs.realpathSync(to)));
  return found === wanted ? [] : [{ from, to }];
}

/** What is to be copied into a skills folder, by skill. */
async function dueIn(services: Services, bundle: Bundle, target: string): Promise<Map<string, Copy[]>> {
  const pause = pacing(services.clock);
  const due = new Map<string, Copy[]>();
  for (const name of bundle.names) {
    const copies = await attemptAsync(() => dueAt(services, bundle, name, join(target, name), pause));
    if (copies?.length) due.set(name, copies);
  }
  return due;
}

async function copyMissing(context: MainContext, missing: Copy[], target: string): Promise<void> {
  for (const { from, to } of missing) await copySkill(context, from, to, undefined, target);
}

async function seedFolder(context: MainContext, bundle: Bundle, target: string): Promise<void> {
  const { services } = context;
  const { fs } = services;
  requireReach(context, target);
  await fs.promises.mkdir(target, { recursive: true, mode: PRIVATE_FOLDER });
  removeRetired(fs, target, bundle.retired);
  await attemptAsync(() => sweepDrafts(services, target));
  const due = await dueIn(services, bundle, target);
  // Where nothing can be put, each start would copy everything in vain.
  if (due.size === 0 || !attempt(() => fs.accessSync(target, fs.constants.W_OK) ?? true)) return;
  // On a first start, that is all of them.
  const isNew = (name: string) => attempt(() => statusOf(fs, join(target, name)) === undefined) === true;
  const added = new Set([...due.keys()].filter(isNew));
  if (added.size > 0) await attemptAsync(() => copyAllOf(context, bundle.folder, added, target));
  for (const [name, missing] of due) {
    // After a failure, each is tried by itself.
    if (added.has(name) && !isNew(name)) continue;
    const place = join(target, name);
    await attemptAsync(async () => {
      // Its author keeps it up to date through git.
      if (isRepository(fs, place)) return;
      if (!bundle.managed.has(name)) await copyMissing(context, missing, target);
      else await copyManaged(context, join(bundle.folder, name), place, bundle.ours);
    });
  }
}

/** Brings the skills to every folder. It rejects at the first that cannot be had, and leaves out those after it. */
export async function seedSkills(
  context: MainContext,
  codexHomes: readonly string[],
  retired: readonly Retired[] = RETIRADOS,
): Promise<void> {
  const { fs, folders } = context.services;
  const global = dataRoot.zuvSkillsDir;
  requireReach(context, global);
  const bundle = await openBundle(context, retired);
  if (!bundle) return;
  const library = claudeSkills(folders.home);
  const claude = esMismoArbol(fs, library, global) ? global : library;
  for (const target of [claude, ...codexHomes.map((home) => join(home, 'skills'))]) {
    await seedFolder(context, bundle, target);
  }
}

/**
 * Brings the skills once the start has had the disk, and after `ensureGlobalSkills`: what came earlier into a library
 * that then gives way to a link would stay behind there, in the user's own folders.
 */
export function seedBundledSkills(context: MainContext, codexHomes: readonly string[]): void {
  const seed = () => inTurn(context, () => seedSkills(context, codexHomes));
  context.services.clock.after(waits.seeding, () => void attemptAsync(seed));
}
