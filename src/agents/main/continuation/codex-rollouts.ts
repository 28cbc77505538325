// Each Codex thread has its log, named after it, in a folder of the day on which it began.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';

/** Year, month and day, and one to spare. */
const FOLDER_LEVELS = 4;

/** Its path below that folder; empty when there is none. The newest days are searched first. */
export async function findRollout(
  fs: FileSystem,
  folder: string,
  thread: string,
  levels = FOLDER_LEVELS,
): Promise<string> {
  const entries = (await attemptAsync(() => fs.promises.readdir(folder, { withFileTypes: true }))) ?? [];
  for (const entry of entries.sort((one, other) => (one.name < other.name ? 1 : -1))) {
    const path = join(folder, entry.name);
    if (!entry.isDirectory()) {
      if (entry.name.endsWith(`${thread}.jsonl`)) return path;
    } else if (levels > 0) {
      const found = await findRollout(fs, path, thread, levels - 1);
      if (found) return found;
    }
  }
  return '';
}
