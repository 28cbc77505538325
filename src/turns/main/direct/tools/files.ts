// Reading, writing and showing one file.
import type { Fields } from '../../../../base/json.ts';
import { readHeadStrict } from '../../../../base/main/read.ts';
import { unlessAbsent } from '../../../../base/main/status.ts';
import { KiB } from '../../../../base/sizes.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { showFile } from '../../../../chat/main/index.ts';
import { optionalText, requiredText, resolvePath, type Tool, type ToolScope } from './tool.ts';
import { writeUserFile } from './user-file.ts';

const READ_BYTES = 256 * KiB;
const READ_CHARACTERS = 60_000;

export function fileTools(context: MainContext) {
  const { fs, folders } = context.services;
  const pathOf = (input: Fields, scope: ToolScope) => resolvePath(requiredText(input, 'path'), scope, folders.home);

  return {
    /**
     * Reads the beginning of a file. Only a missing one reads as empty: a model that took an unreadable one for empty
     * would write over it.
     */
    read_file(input, scope) {
      const file = pathOf(input, scope);
      return unlessAbsent(() => readHeadStrict(fs, file, READ_BYTES))?.slice(0, READ_CHARACTERS) ?? '';
    },

    async write_file(input, scope) {
      const file = pathOf(input, scope);
      const holdsData = !!unlessAbsent(() => fs.statSync(file))?.size;
      // A forgotten argument must not empty a file.
      const content = holdsData ? requiredText(input, 'content') : (optionalText(input, 'content') ?? '');
      await writeUserFile(fs, file, content);
      return `wrote ${file} (${content.length} chars)`;
    },

    async open_path(input, scope) {
      const path = pathOf(input, scope);
      const { way, error } = await showFile(context, path);
      if (error) return `Could not open: ${error}`;
      return way === 'folder' ? `Not run, but shown in its folder: ${path}` : `Opened ${path} on screen.`;
    },
  } satisfies Record<string, Tool>;
}
