// Finding, listing and choosing folders. The limits of the project listing and the name search decide only whether a
// folder is entered, and no link is followed.
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import { attemptAsync } from '../../../../base/answer.ts';
import type { FileSystem, Services } from '../../../../base/main/services.ts';
import { esFototeca } from '../../../../base/paths.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { DirectPorts } from '../ports.ts';
import { optionalText, requiredText, resolvePath, type Tool, type ToolScope } from './tool.ts';

const IGNORE = new Set(['node_modules', '.git', 'dist', 'build', '.next', '.cache']);
const SEARCH_SKIP = new Set([...IGNORE, 'Library', 'Applications', '.Trash']);
/** Folders directly inside the home folder. On macOS, entering one opens a permission window that keeps coming back. */
const TCC_PROTEGIDO = new Set(['Desktop', 'Documents', 'Downloads', 'Library']);

const MAX_DEPTH = 6;
const MAX_LISTED = 800;
const MAX_FOUND = 50;

function isProtected(home: string, folder: string, name: string): boolean {
  return esFototeca(name) || (TCC_PROTEGIDO.has(name) && join(folder, name) === join(home, name));
}

async function visibleEntries(fs: FileSystem, folder: string): Promise<Dirent[]> {
  const entries = await fs.promises.readdir(folder, { withFileTypes: true });
  return entries.filter(({ name }) => !name.startsWith('.'));
}

const shownName = (entry: Dirent): string => (entry.isDirectory() ? `${entry.name}/` : entry.name);

/** Lists what lies below `root`, as paths relative to it. Rejects when a folder cannot be read. */
async function listFiles({ fs, folders: { home } }: Services, root: string): Promise<string[]> {
  const listed: string[] = [];

  async function enter(folder: string, prefix: string, depth: number): Promise<void> {
    if (depth > MAX_DEPTH || listed.length > MAX_LISTED) return;
    for (const entry of await visibleEntries(fs, folder)) {
      const { name } = entry;
      if (IGNORE.has(name)) continue;
      const path = prefix + shownName(entry);
      listed.push(path);
      if (entry.isDirectory() && !isProtected(home, folder, name)) await enter(join(folder, name), path, depth + 1);
    }
  }

  await enter(root, '', 0);
  return listed;
}

/**
 * Finds files and folders by name, as absolute paths; `omitidas` are the protected folders that it met. The root itself
 * is always searched.
 */
async function findMatches({ fs, folders: { home } }: Services, wanted: string, root: string) {
  const query = wanted.toLowerCase();
  const results: string[] = [];
  const omitidas: string[] = [];

  async function enter(folder: string, depth: number): Promise<void> {
    if (depth > MAX_DEPTH || results.length >= MAX_FOUND) return;
    for (const entry of (await attemptAsync(() => visibleEntries(fs, folder))) ?? []) {
      const { name } = entry;
      const skipped = SEARCH_SKIP.has(name);
      if (!skipped && name.toLowerCase().includes(query)) results.push(join(folder, shownName(entry)));
      if (!entry.isDirectory()) continue;
      if (isProtected(home, folder, name)) omitidas.push(join(folder, name));
      else if (!skipped) await enter(join(folder, name), depth + 1);
    }
  }

  await enter(root, 0);
  return { results, omitidas };
}

const PICKER = { title: 'Elige la carpeta del proyecto', buttonLabel: 'Usar esta carpeta' };

const notSearched = (folders: string[]) =>
  `(Not searched — macOS asks for permission there: ${folders.join(', ')}. Pass "in" with one of them to search it.)`;

export function folderTools({ services, shell }: MainContext, ports: Pick<DirectPorts, 'setting'>) {
  const { fs, folders } = services;

  /** Chooses the folder for the rest of this turn, and for later turns that name none. */
  function fijaCarpetaDelTurno(scope: ToolScope, folder: string): void {
    scope.dir = folder;
    ports.setting.project.projectDir = folder;
  }

  return {
    async find(input, scope) {
      const name = requiredText(input, 'name');
      const root = resolvePath(optionalText(input, 'in') || folders.home, scope, folders.home);
      const { results, omitidas } = await findMatches(services, name, root);
      const found = results.join('\n') || `No matches for "${name}".`;
      return omitidas.length > 0 ? `${found}\n${notSearched(omitidas)}` : found;
    },

    async list_dir(input, scope) {
      const folder = resolvePath(optionalText(input, 'path'), scope, folders.home);
      const entries = await visibleEntries(fs, folder);
      return `${folder}\n${entries.map(shownName).join('\n') || '(empty)'}`;
    },

    async set_project(input, scope) {
      const folder = resolvePath(requiredText(input, 'path'), scope, folders.home);
      const status = await attemptAsync(() => fs.promises.stat(folder));
      if (!status?.isDirectory()) return `Not a folder: ${folder}`;
      fijaCarpetaDelTurno(scope, folder);
      return `Project set to ${folder}`;
    },

    async open_folder(_input, scope) {
      const folder = await shell.dialogs.pickFolder(PICKER);
      if (!folder) return 'User cancelled the folder picker.';
      fijaCarpetaDelTurno(scope, folder);
      return `Opened folder: ${folder}`;
    },

    async list_files(_input, { dir }) {
      if (!dir) return 'No project folder set. Use set_project or find first.';
      return (await listFiles(services, dir)).join('\n') || '(empty project)';
    },
  } satisfies Record<string, Tool>;
}
