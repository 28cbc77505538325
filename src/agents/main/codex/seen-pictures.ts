// No event of the CLI tells that its agent has looked at a picture. The thread's log does.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { linesFromEnd } from '../../../base/main/lines-from-end.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { findRollout } from '../continuation/codex-rollouts.ts';

const PICTURE = '"input_image"';
const TURN_BEGUN = '"task_started"';

/** Whether the agent has looked at one in the thread's last turn. Never rejects. */
export async function sawPicture(fs: FileSystem, codexHome: string, thread: string): Promise<boolean> {
  const rollout = await findRollout(fs, join(codexHome, 'sessions'), thread);
  const sawOne = async () => {
    for await (const line of linesFromEnd(fs, rollout, { words: [PICTURE, TURN_BEGUN] })) return line.includes(PICTURE);
    return false;
  };
  return rollout !== '' && (await attemptAsync(sawOne)) === true;
}
