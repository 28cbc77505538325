// Finding, listing and choosing folders.
import { attemptAsync } from '../../../../base/answer.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { DirectPorts } from '../ports.ts';
import { optionalText, requiredText, resolvePath, type Tool, type ToolScope } from './tool.ts';
import { findMatches, listFiles, shownName, visibleEntries } from './walks.ts';

const PICKER = { title: 'Elige la carpeta del proyecto', buttonLabel: 'Usar esta carpeta' };

const notSearched = (folders: string[]) =>
  `(Not searched — macOS asks for permission there: ${folders.join(', ')}. Pass "in" with one of them to search it.)`;

export function folderTools({ services, shell }: MainContext, ports: Pick<DirectPorts, 'setting'>) {
  const { fs, folders } = services;

  /** For the rest of this turn, and for later turns that name no folder. */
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
