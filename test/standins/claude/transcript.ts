import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { encodeProj } from '../../../src/workspaces/main/links/names.ts';

export function newTranscript(claudeHome: string, session: string): string {
  return join(claudeHome, 'projects', encodeProj(process.cwd()), `${session}.jsonl`);
}

export function findTranscript(claudeHome: string, session: string): string | undefined {
  const projects = join(claudeHome, 'projects');
  if (!existsSync(projects)) return undefined;
  return readdirSync(projects)
    .map((project) => join(projects, project, `${session}.jsonl`))
    .find((file) => existsSync(file));
}
