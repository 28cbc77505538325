import { join } from 'node:path';
import { type Fields, parseJson, recordOf } from '../../base/json.ts';
import { readHeadUtf8 } from '../../base/main/read.ts';
import type { Environment, FileSystem, Services } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';
import { claudeFolder } from '../../workspaces/main/links/names.ts';

/** A settings file of the Claude CLI, in this folder. */
export function settingsIn(fs: FileSystem, folder: string, name = 'settings.json'): Fields {
  // Like the CLI, the trim takes off the mark that some editors put in front of a text.
  return recordOf(parseJson(readHeadUtf8(fs, join(folder, name), MiB).trim()));
}

/** The user's own settings, for a child with this environment. */
export const ownSettings = ({ fs, folders }: Services, env: Environment): Fields =>
  settingsIn(fs, env.CLAUDE_CONFIG_DIR || claudeFolder(folders.home));
