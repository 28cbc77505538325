// What `claude` gives its agent by itself: a project's instructions, its last commits, what skills say of themselves. No
// event tells of that. The session's transcript does.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { linesFromEnd } from '../../../base/main/lines-from-end.ts';
import type { Services } from '../../../base/main/services.ts';
import { existingRealPath } from '../../../base/main/status.ts';
import { encodeProj, projectsFolder } from '../../../workspaces/main/links/names.ts';

const ATTACHED = '"type":"attachment"';
/** The system's prompt, which holds the application's own words. */
const OWN_WORDS = '"type":"prompt_snapshot"';

/** Gives each of them to `read`, as JSON. Never rejects. */
export async function readAttachments(
  { fs, folders }: Services,
  folder: string,
  session: string,
  read: (text: string) => void,
): Promise<void> {
  await attemptAsync(async () => {
    const project = encodeProj(existingRealPath(fs, folder) ?? folder);
    const transcript = join(projectsFolder(folders.home), project, `${session}.jsonl`);
    for await (const line of linesFromEnd(fs, transcript, { words: [ATTACHED] })) {
      if (!line.includes(OWN_WORDS)) read(line);
    }
  });
}
