// Claude Code reads by itself which tools the system's administrator gives it. The other houses get those of the
// owner's Mac from the same file.
import { isAbsolute } from 'node:path';
import type { MacServer } from '../../../agents/main/codex/records.ts';
import { attempt } from '../../../base/answer.ts';
import { isRecord, parseJson, recordOf } from '../../../base/json.ts';
import type { Services } from '../../../base/main/services.ts';
import { KiB } from '../../../base/sizes.ts';

const FILE_MAX = 64 * KiB;
const ADMINISTRATOR = 0;
const OTHERS_WRITE = 0o022;

/**
 * The fields that another house understands. One that it would drop or read otherwise makes the whole entry useless.
 */
const KNOWN_FIELDS = ['type', 'command', 'args'];

const isPlain = (value: unknown): value is string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it refuses
  typeof value === 'string' && !/[\x00-\x1f\x7f\p{Surrogate}]/u.test(value);

function serverOf(entry: unknown): MacServer | null {
  if (!isRecord(entry) || !Object.keys(entry).every((field) => KNOWN_FIELDS.includes(field))) return null;
  const { type = 'stdio', command, args = [] } = entry;
  if (type !== 'stdio' || !isPlain(command) || !isAbsolute(command)) return null;
  return Array.isArray(args) && args.every(isPlain) ? { command, args } : null;
}

function readManaged({ fs, machine }: Pick<Services, 'fs' | 'machine'>): string | undefined {
  const fd = fs.openSync(machine.ownersMac.managedTools, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    const status = fs.fstatSync(fd);
    const isTrusted = status.isFile() && status.uid === ADMINISTRATOR && (status.mode & OTHERS_WRITE) === 0;
    return isTrusted && status.size <= FILE_MAX ? fs.readFileSync(fd, 'utf8') : undefined;
  } finally {
    fs.closeSync(fd);
  }
}

/**
 * The tools of the owner's Mac. Null when this computer has none, or when anybody but its administrator could have
 * named them.
 */
export function macMcp(services: Pick<Services, 'fs' | 'machine'>): MacServer | null {
  const document = recordOf(parseJson(attempt(() => readManaged(services))));
  return serverOf(recordOf(document.mcpServers).mac);
}
