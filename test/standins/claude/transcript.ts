import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

const LONGEST_PROJECT_NAME = 200;

export function newTranscript(claudeHome: string, session: string): string {
  const project = process.cwd().replace(/[^A-Za-z0-9]/g, '-');
  return join(claudeHome, 'projects', project.slice(0, LONGEST_PROJECT_NAME), `${session}.jsonl`);
}

export function findTranscript(claudeHome: string, session: string): string | undefined {
  const projects = join(claudeHome, 'projects');
  if (!existsSync(projects)) return undefined;
  return readdirSync(projects)
    .map((project) => join(projects, project, `${session}.jsonl`))
    .find((file) => existsSync(file));
}
