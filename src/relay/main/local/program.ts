// The web server program of a Mac and what runs it. Neither is part of this application.
import { dirname, join } from 'node:path';
import type { Services } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';

const OTHERS_WRITE = 0o022;

export interface ServerProgram {
  runtime: string;
  /** The script that prepares the server's folder, and ends. */
  seed: string;
  server: string;
}

/**
 * Finds the program. Throws, with the sentence for the user, when it is not there or others could have changed what
 * runs it.
 */
export function resources({ fs, folders, packaged }: Services): ServerProgram {
  const above = dirname(folders.application);
  const folder = join(above, packaged ? 'web' : 'web-server', 'app');
  const runtime = join(above, ...(packaged ? [] : ['vendor']), 'node', 'node');
  const program = { runtime, seed: join(folder, 'local-seed.js'), server: join(folder, 'server.js') };
  const missing = Object.values(program).find((file) => !statusOf(fs, file));
  if (missing) {
    const advice = packaged ? '' : ' Start with ZUV_LOCAL=0, which needs none.';
    throw new Error(`The web server program is missing: there is no ${missing}.${advice}`);
  }
  const status = statusOf(fs, runtime);
  if (!status?.isFile() || status.mode & OTHERS_WRITE)
    throw new Error(`bundled Node is missing or not trustworthy: ${runtime}`);
  return program;
}
