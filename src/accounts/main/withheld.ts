import type { Environment } from '../../base/main/services.ts';

/** Takes these out of the process's own environment, before its first child, so that no child inherits them. */
export function withholdVariables(env: Environment): void {
  delete env.ZUV_LOGIN_USER;
  delete env.ZUV_LOGIN_PASS;
  delete env.ZUV_SHARE_KEY;
  delete env.QOR_MAC3_ESFUERZO_FILE;
}
