// What `claude` gives its agent by itself: a project's instructions, its last commits, what skills say of themselves. No
// event tells of that. The session's transcript does.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { linesFromEnd } from '../../../base/main/lines-from-end.ts';
import type { Services } from '../../../base/main/services.ts';
import { existingRealPath } from '../../../base/main/status.ts';
import { encodeProj, projectsFolder } from '../../../workspaces/main/links/names.ts';

const ATTACHED = '"type":"attachment"';
/**
 * What counts otherwise, or not at all: the application's own words in the system's prompt, the files that the user has
 * named, which only matter until he speaks again, and what most hooks print, such as the agent's own answer. The agent
 * hears only those that begin a session or a turn.
 */
const OTHERS =
  /"attachment":\{"type":"(?:prompt_snapshot"|file"|hook_success"(?!,"hookName":"(?:SessionStart|UserPromptSubmit)))/;

/** Gives each of them to `read`, as JSON. Never rejects. */
export async function readAttachments(
  { fs, folders }: Services,
  folder: string,
  session: string,
  read: (text: string, cameFirst: true) => void,
): Promise<void> {
  await attemptAsync(async () => {
    const project = encodeProj(existingRealPath(fs, folder) ?? folder);
    const transcript = join(projectsFolder(folders.home), project, `${session}.jsonl`);
    for await (const line of linesFromEnd(fs, transcript, { words: [ATTACHED] })) {
      if (!OTHERS.test(line)) read(line, true);
    }
  });
}
