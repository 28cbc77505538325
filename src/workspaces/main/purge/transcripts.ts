import { basename, dirname, join, relative, resolve } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { existingRealPath, statusOf, unlessAbsent } from '../../../base/main/status.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { claudeFolder, projectNames, projectsFolder, SET_ASIDE } from '../links/names.ts';
import { wsBorraDeVerdad } from './delete.ts';
import { orRefuse, orRefuseWithCode } from './failure.ts';
import { foldersNamed } from './paths.ts';
import { type Move, save } from './purger.ts';
import { folderEntry, renameIntoTrash } from './trash.ts';

const SESSION_ID = /^[0-9a-f-]{36}$/;
const TRANSCRIPT = '.jsonl';
const UNREADABLE_SESSIONS = 'no se pudieron leer sus sesiones';
const UNKNOWN_TRANSCRIPTS = 'no se pudo comprobar sus transcripciones';

function linkTarget({ services: { fs } }: Move, link: string): string {
  return resolve(fs.realpathSync(dirname(link)), fs.readlinkSync(link));
}

/** Whether the entry may hold the transcripts of a folder that stays. */
function isShared(move: Move, entry: string): boolean {
  const { services, folder, record, otros } = move;
  const [name = ''] = basename(entry).split(SET_ASIDE);
  if (otros) return otros.some((other) => projectNames(other).includes(name));
  // From the root as well: a folder above it may be closed to listing.
  const search = () => ['/', move.root].flatMap((from) => foldersNamed(services.fs, name, from));
  const namesakes = orRefuse(UNKNOWN_TRANSCRIPTS, search);
  return namesakes.some((other) => !isAtOrBelow(other, folder) && !record.cwds.includes(other));
}

const ownNames = ({ record }: Move) => [...new Set(record.cwds.flatMap(projectNames))];

const isSetAside = (name: string, names: string[]) => names.some((own) => name.startsWith(own + SET_ASIDE));

/** The folder's entries among the projects: those that exist, or cannot be examined, and what gave way to a link. */
function projectEntries(move: Move): string[] {
  const { fs, folders } = move.services;
  const projects = projectsFolder(folders.home);
  const own = ownNames(move).filter((name) => !/^\.{0,2}$|[/\\]/.test(name));
  const all = orRefuse(UNKNOWN_TRANSCRIPTS, () => unlessAbsent(() => fs.readdirSync(projects)) ?? []);
  return [
    ...own.filter((name) => !attempt(() => !statusOf(fs, join(projects, name)))),
    ...all.filter((name) => isSetAside(name, own)),
  ].map((name) => join(projects, name));
}

const sessionsAmong = (names: string[]) =>
  names
    .filter((name) => name.endsWith(TRANSCRIPT))
    .map((name) => name.slice(0, -TRANSCRIPT.length))
    .filter((sid) => SESSION_ID.test(sid));

/** What a project link leads to inside the purged folder, wherever that lies now. Never anything else. */
function linkedFolder(move: Move, link: string): string | undefined {
  const { services, folder, record } = move;
  const realInside = (path: string, bound: string) => {
    const real = existingRealPath(services.fs, path);
    return real && isAtOrBelow(real, bound) ? real : undefined;
  };
  if (!record.movida) return realInside(link, folder);
  const target = linkTarget(move, link);
  const trashed = isAtOrBelow(target, folder) ? folderEntry(move, record) : undefined;
  return trashed && realInside(join(trashed, relative(folder, target)), trashed);
}

function readSessions(move: Move, entry: string): void {
  const { fs } = move.services;
  const status = statusOf(fs, entry);
  const source = status?.isSymbolicLink() ? linkedFolder(move, entry) : status?.isDirectory() && entry;
  const names = (source && unlessAbsent(() => fs.readdirSync(source))) || [];
  move.record.sids = [...new Set([...move.record.sids, ...sessionsAmong(names)])];
}

/** Notes the folder's sessions before the move, while links into it still lead somewhere. */
export function recordSessions(move: Move): void {
  for (const entry of projectEntries(move)) {
    if (!isShared(move, entry)) orRefuseWithCode(UNREADABLE_SESSIONS, () => readSessions(move, entry));
  }
  save(move);
}

function unlink({ services: { fs } }: Move, link: string): void {
  orRefuseWithCode('no se pudo quitar el enlace de sus transcripciones', () => unlessAbsent(() => fs.unlinkSync(link)));
}

function removeLink(move: Move, link: string): void {
  orRefuseWithCode(UNREADABLE_SESSIONS, () => readSessions(move, link));
  save(move);
  unlink(move, link);
}

async function trashFolder(move: Move, entry: string): Promise<void> {
  const { record, stamp } = move;
  orRefuseWithCode('no se pudieron leer sus transcripciones', () => readSessions(move, entry));
  let count = 0;
  while (record.destinos.includes(`${stamp}-t${count}`)) count++;
  const name = `${stamp}-t${count}`;
  record.destinos.push(name);
  save(move);
  const renamed = orRefuseWithCode('no se pudieron mover sus transcripciones', () =>
    renameIntoTrash(move, entry, name),
  );
  if (!renamed) await wsBorraDeVerdad(move.services, entry);
}

/** The real path of the CLI's projects folder; undefined when there is none. */
export function realProjectsFolder({ services: { fs, folders } }: Move): string | undefined {
  const projects = projectsFolder(folders.home);
  return orRefuseWithCode('no se pudo comprobar la carpeta de transcripciones', () => existingRealPath(fs, projects));
}

export async function trashTranscripts(move: Move, realProjects: string): Promise<void> {
  const { fs } = move.services;
  for (const entry of projectEntries(move)) {
    if (isShared(move, entry)) {
      // Left dangling, it would keep the other folder's agents from writing any transcript until the next start.
      if (!move.otros && attempt(() => isAtOrBelow(linkTarget(move, entry), move.folder))) unlink(move, entry);
      continue;
    }
    const status = orRefuse(UNKNOWN_TRANSCRIPTS, () => statusOf(fs, entry));
    if (status?.isSymbolicLink()) removeLink(move, entry);
    if (!status?.isDirectory()) continue;
    const real = orRefuse(UNKNOWN_TRANSCRIPTS, () => fs.realpathSync(entry));
    if (dirname(real) === realProjects) await trashFolder(move, entry);
  }
}

/**
 * The sessions of all other folders. A copy of a workspace holds the original's transcripts too, and those sessions
 * live on in the original.
 */
async function sessionsOfOthers(move: Move): Promise<Set<string>> {
  const { fs, folders } = move.services;
  const list = async (folder: string) => (await attemptAsync(() => fs.promises.readdir(folder))) ?? [];
  const projects = projectsFolder(folders.home);
  const own = ownNames(move);
  const sids = new Set<string>();
  for (const name of await list(projects)) {
    if (own.includes(name) || isSetAside(name, own)) continue;
    for (const sid of sessionsAmong(await list(join(projects, name)))) sids.add(sid);
  }
  return sids;
}

/** Deletes what the CLI keeps of each session beside its transcript. */
export async function deleteSessionState(move: Move): Promise<void> {
  const { services, record } = move;
  if (record.sids.length === 0) return;
  const ofOthers = await sessionsOfOthers(move);
  const sids = record.sids.filter((sid) => SESSION_ID.test(sid) && !ofOthers.has(sid));
  const claude = claudeFolder(services.folders.home);
  const listTodos = () => unlessAbsent(() => services.fs.readdirSync(join(claude, 'todos'))) ?? [];
  const todos = orRefuse('no se pudieron leer sus listas del CLI', listTodos);
  for (const sid of sids) {
    const ownTodos = todos.filter((name) => name.startsWith(sid)).map((name) => join('todos', name));
    for (const entry of [join('file-history', sid), join('session-env', sid), ...ownTodos]) {
      await wsBorraDeVerdad(services, join(claude, entry));
    }
  }
}
