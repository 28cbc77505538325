import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { pacing } from '../../../base/main/pace.ts';
import type { Services } from '../../../base/main/services.ts';
import { projectsFolder } from '../../../workspaces/main/index.ts';

export function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value);
}

/** Makes `sesionClaudeEnDisco`: whether Claude Code holds a transcript of the session, without which it cannot resume. */
export function createTranscriptSearch({ fs, clock, folders }: Services): (sid: string) => Promise<boolean> {
  // A user has hundreds of project folders and works in a few, so those that held a transcript are asked first.
  const inUse = new Set<string>();

  async function isInOneOf(projects: Iterable<string>, sid: string): Promise<boolean> {
    const pause = pacing(clock);
    for (const project of projects) {
      const transcript = join(projectsFolder(folders.home), project, `${sid}.jsonl`);
      const status = attempt(() => fs.statSync(transcript, { throwIfNoEntry: false }));
      if (status?.isFile() && status.size > 0) {
        inUse.add(project);
        return true;
      }
      await pause();
    }
    return false;
  }

  return async (sid) => {
    if (!isSessionId(sid)) return false;
    if (await isInOneOf(inUse, sid)) return true;
    // By name alone: many of the entries are links to folders.
    return isInOneOf((await attemptAsync(() => fs.promises.readdir(projectsFolder(folders.home)))) ?? [], sid);
  };
}
