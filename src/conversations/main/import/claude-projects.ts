import { basename, join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { projectsFolder } from '../../../workspaces/main/index.ts';
import type { ImportedProject, ImportedSession, ProjectListing } from '../../imported.ts';
import { readBeginning, readSession } from './transcript.ts';

interface Project {
  folder: string;
  name: string;
  cwd: string;
  transcripts: string[];
}

async function entriesOf(fs: FileSystem, folder: string) {
  return (await attemptAsync(() => fs.promises.readdir(folder, { withFileTypes: true }))) ?? [];
}

/** The names of all project folders. Links do not count: the application's own workspaces are linked in there. */
async function projectFolders({ fs, folders }: Services): Promise<string[]> {
  const entries = await entriesOf(fs, projectsFolder(folders.home));
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** Whether a file is the transcript of a chat. What an agent's helpers wrote is none. */
const isTranscript = (name: string) => name.endsWith('.jsonl') && !name.startsWith('agent-');

async function listProjectFiles(fs: FileSystem, folder: string): Promise<string[]> {
  const entries = await entriesOf(fs, folder);
  const transcripts = entries.filter((entry) => isTranscript(entry.name) && !entry.isDirectory());
  return transcripts.map(({ name }) => join(folder, name)).sort();
}

/** Reads what the named projects hold. Those without chats are left out. */
async function* projectsIn({ fs, folders }: Services, names: string[]): AsyncGenerator<Project> {
  for (const folder of names) {
    const transcripts: string[] = [];
    let cwd = '';
    for (const file of await listProjectFiles(fs, join(projectsFolder(folders.home), folder))) {
      const beginning = readBeginning(fs, file);
      await yieldToLoop();
      if (!beginning.isChat) continue;
      transcripts.push(file);
      cwd ||= beginning.cwd;
    }
    if (transcripts.length === 0) continue;
    yield { folder, name: basename(cwd) || folder, cwd, transcripts };
  }
}

export async function scanProjects(services: Services): Promise<ProjectListing[]> {
  const listings: ProjectListing[] = [];
  for await (const { transcripts, ...project } of projectsIn(services, await projectFolders(services))) {
    listings.push({ ...project, sessions: transcripts.length });
  }
  return listings.sort((a, b) => a.name.localeCompare(b.name));
}

/**
 * Reads the chats of the projects that were asked for. Only names that a scan would offer count, so that none leads out
 * of the projects folder.
 */
export async function readProjects(services: Services, asked: string[]): Promise<ImportedProject[]> {
  const offered = new Set(await projectFolders(services));
  const names = asked.filter((name) => offered.has(name));
  const projects: ImportedProject[] = [];
  for await (const { name, cwd, transcripts } of projectsIn(services, names)) {
    const sessions: ImportedSession[] = [];
    for (const file of transcripts) {
      const session = await readSession(services.fs, file);
      if (session?.messages.length) sessions.push(session);
    }
    projects.push({ name, cwd, sessions });
  }
  return projects;
}
