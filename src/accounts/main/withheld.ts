import { delimiter, dirname } from 'node:path';
import type { Environment } from '../../base/main/services.ts';
import { holdsPlacedClaude } from './placed-claude.ts';

/** Takes these out of the process's own environment, before its first child, so that no child inherits them. */
export function withholdVariables(env: Environment): void {
  delete env.ZUV_LOGIN_USER;
  delete env.ZUV_LOGIN_PASS;
  delete env.ZUV_SHARE_KEY;
  delete env.QOR_MAC3_ESFUERZO_FILE;
  // An agent's command may have started the application. The `claude` that leads its search path is no installed one:
  // once chosen, it would start itself for ever.
  const folders = env.PATH?.split(delimiter);
  if (folders?.some(holdsPlacedClaude)) env.PATH = folders.filter((each) => !holdsPlacedClaude(each)).join(delimiter);
  if (env.BASH_ENV && holdsPlacedClaude(dirname(env.BASH_ENV))) delete env.BASH_ENV;
}
