import { join } from 'node:path';
import { recordOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';

/**
 * Tells of which folders, by their real paths, the user has said in `claude`'s own dialog that he trusts them. The
 * program lets its yes count for all folders inside, too; what was cloned there since deserves a question of its own.
 */
export function acceptedInClaude({ fs, env, folders }: Services): (realFolder: string) => boolean {
  const file = join(env.CLAUDE_CONFIG_DIR || folders.home, '.claude.json');
  const projects = recordOf(recordOf(readJsonBounded(fs, file, 64 * MiB)).projects);
  return (folder) => Object.hasOwn(projects, folder) && recordOf(projects[folder]).hasTrustDialogAccepted === true;
}
