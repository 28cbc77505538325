// Each Codex thread has its log, named after it, in a folder of the day on which it began. It tells whether a restart has
// cut the thread's last request.
import { join } from 'node:path';
import { codexSesionesDir } from '../../../accounts/main/cli-homes.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { type Fields, parseJson, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import { linesFromEnd } from '../../../base/main/lines-from-end.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { huellaPeticion, type RequestFingerprint } from './fingerprints.ts';

/** Year, month and day, and one to spare. */
const FOLDER_LEVELS = 4;

/** The path of the thread's log; empty when there is none. The newest days are searched first. */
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

/** Far beyond any prompt that a model accepts. */
const LONGEST_LINE = 32 * MiB;

/** Codex tells its model these in the user's name. The last one follows a request that a stop or a quit cut. */
const NOTICE_TAGS = ['environment_context', 'user_instructions', 'turn_aborted'];

/** Most of a log is the output of commands, which need not be decoded. Quotes inside such a text are escaped. */
const TELLING_WORDS = ['"user"', '"task_complete"'];

/** The text of a request. Empty for anything but a message that the application sent. */
function requestIn({ type, role, content }: Fields): string {
  if (type !== 'message' || role !== 'user') return '';
  const text = recordsOf(content)
    .map((part) => textOf(part.text))
    .join('')
    .trim();
  return NOTICE_TAGS.some((tag) => text.startsWith(`<${tag}>`) && text.endsWith(`</${tag}>`)) ? '' : text;
}

/** The thread's last request, unless it was finished. Read from the end, so only what followed it is read too. */
async function unfinishedRequest(fs: FileSystem, rollout: string): Promise<string> {
  for await (const line of linesFromEnd(fs, rollout, { words: TELLING_WORDS, longest: LONGEST_LINE })) {
    const event = recordOf(parseJson(line));
    const payload = recordOf(event.payload);
    if (event.type === 'event_msg' && payload.type === 'task_complete') return '';
    const request = event.type === 'response_item' && requestIn(payload);
    if (request) return request;
  }
  return '';
}

/** Whether the thread's log shows exactly this request as its last one, and as unfinished. Never rejects. */
export async function rolloutCodexConPeticion(
  { services: { fs }, profile }: MainContext,
  cuenta: number | string,
  threadId: string,
  { ph, pl }: Partial<RequestFingerprint>,
): Promise<boolean> {
  if (!/^\d{1,12}$/.test(String(cuenta)) || !/^[0-9a-f-]{36}$/i.test(threadId) || !ph || !pl) return false;
  const folder = join(codexSesionesDir(profile), String(cuenta));
  const rollout = await findRollout(fs, folder, threadId);
  const request = rollout && (await attemptAsync(() => unfinishedRequest(fs, rollout)));
  return request?.length === pl && huellaPeticion(request).ph === ph;
}
