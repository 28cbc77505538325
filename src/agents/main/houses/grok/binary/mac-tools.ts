// The tool-server file of the Grok home, which the CLI reads. It holds the tools of the owner's Mac or nothing.
import { join } from 'node:path';
import { parseJson, recordOf } from '../../../../../base/json.ts';
import { readFileBounded } from '../../../../../base/main/read.ts';
import type { FileSystem } from '../../../../../base/main/services.ts';
import { statusOf } from '../../../../../base/main/status.ts';
import { KiB } from '../../../../../base/sizes.ts';
import type { MacServer } from '../../../codex/records.ts';
import type { GrokHome, PrivateFiles } from '../parts.ts';

const FILE_MAX = 64 * KiB;

const documentOf = ({ command, args }: MacServer) => ({ mcpServers: { mac: { type: 'stdio', command, args } } });

/** Whether the file has exactly the application's own shape, down to the order of its keys. */
function isOurs(text: string): boolean {
  const document = recordOf(parseJson(text));
  const { command, args } = recordOf(recordOf(document.mcpServers).mac);
  if (typeof command !== 'string' || !Array.isArray(args) || !args.every((arg) => typeof arg === 'string'))
    return false;
  return JSON.stringify(document) === JSON.stringify(documentOf({ command, args }));
}

export interface MacToolsStep {
  /** What the file must hold from now on; null leaves it alone. */
  text: string | null;
  remove: boolean;
  /** Whether Grok has the Mac afterwards. */
  mac: boolean;
}

/** What to do with the file. `present` is null when there is none. */
export function grokMacJson(present: string | null, server: MacServer | null | undefined): MacToolsStep {
  const wanted = server ? `${JSON.stringify(documentOf(server), null, 2)}\n` : null;
  const mac = wanted !== null;
  if (present === null) return { text: wanted, remove: false, mac };
  if (present === wanted) return { text: null, remove: false, mac };
  if (!isOurs(present)) return { text: null, remove: false, mac: false };
  return { text: wanted, remove: !mac, mac };
}

export function aseguraMac(
  fs: FileSystem,
  { home }: GrokHome,
  files: PrivateFiles,
  server: MacServer | null | undefined,
): boolean {
  const file = join(home, '.claude.json');
  try {
    if (statusOf(fs, file)?.isSymbolicLink()) return false;
    const read = readFileBounded(fs, file, FILE_MAX);
    if (!read.ok && read.reason !== 'enoent') return false;
    const { text, remove, mac } = grokMacJson(read.ok ? read.text : null, server);
    if (remove) fs.rmSync(file);
    if (text !== null) files._writePrivateFile(file, text);
    return mac;
  } catch {
    return false;
  }
}
