// What a folder brings along for `claude`: in most folders nothing, and then nobody is asked.
import { basename, join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { type Fields, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import { readFileBufBounded } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import type { Brought } from '../../channels.ts';
import { claudeFolder } from '../links/names.ts';
import { zuvPaths } from '../root.ts';

const SETTINGS = ['settings.json', 'settings.local.json'];

/** The settings that start nothing. Any other may, also one that is not known yet. */
const HARMLESS = new Set([
  '$schema',
  'alwaysThinkingEnabled',
  'attribution',
  'cleanupPeriodDays',
  'companyAnnouncements',
  'disableAllHooks',
  'disabledMcpjsonServers',
  'effortLevel',
  'enableAllProjectMcpServers',
  'enabledMcpjsonServers',
  'includeCoAuthoredBy',
  'includeGitInstructions',
  'language',
  'model',
  'outputStyle',
  'permissions',
  'plansDirectory',
  'respectGitignore',
  'showTurnDuration',
  'spinnerTipsEnabled',
]);

const isEmpty = (value: unknown) => !value || (typeof value === 'object' && Object.keys(value).length === 0);

/** A hook or a server, as it would run. */
function lineOf({ command, args, url, headersHelper }: Fields): string {
  const words = [command, ...(Array.isArray(args) ? args : []), url, headersHelper];
  return words.filter((word) => typeof word === 'string').join(' ');
}

function hookCommands(hooks: unknown): string[] {
  const groups = Object.values(recordOf(hooks)).flatMap(recordsOf);
  return groups.flatMap((group) => recordsOf(group.hooks).map((hook) => lineOf(hook) || textOf(hook.type)));
}

function commandsOf(settings: Fields): string[] {
  return Object.entries(settings).flatMap(([name, value]) => {
    if (HARMLESS.has(name) || isEmpty(value)) return [];
    if (name === 'hooks') return hookCommands(value);
    if (name === 'env') return Object.entries(recordOf(value)).map((entry) => entry.join('='));
    return textOf(recordOf(value).command) || textOf(value) || name;
  });
}

const serversOf = ({ mcpServers }: Fields) =>
  Object.entries(recordOf(mcpServers)).map(([name, server]) => lineOf(recordOf(server)) || name);

/**
 * Whether an agent's or a slash command's text starts something. They are texts for the model, but their heads may name
 * hooks and servers of their own, under keys that YAML can write in many ways, and a command's text may hold others
 * that run before the model reads it.
 */
function startsSomething(text: string): boolean {
  const [head = ''] = text.startsWith('---') ? text.split(/\n---\s*(?:\n|$)/) : [];
  return /hooks|mcpServers|\\[xu\r\n]/i.test(head) || /!`|```!/.test(text);
}

const isUtf16 = ([first, second]: Uint8Array) => first === 0xff && second === 0xfe;

/** What a file starts, as `tell` finds it in its text; its name when only `claude` could make that out. */
async function startedBy(fs: FileSystem, file: string, tell: (text: string) => string[]): Promise<string[]> {
  // Mostly there is none, and a slow drive may take its time to say so.
  if (!(await attemptAsync(() => fs.promises.stat(file)))) return [];
  const bytes = readFileBufBounded(fs, file, MiB);
  // The program knows these two encodings, with their marks.
  const text = bytes && new TextDecoder(isUtf16(bytes) ? 'utf-16le' : 'utf-8').decode(bytes).trim();
  if (text === '') return [];
  return (text && attempt(() => tell(text))) || [basename(file)];
}

const MOST_INSTRUCTIONS = 500;

async function instructionsThatStart(fs: FileSystem, folder: string): Promise<string[]> {
  const all = [basename(folder)];
  if ((await attemptAsync(() => fs.promises.lstat(folder)))?.isSymbolicLink()) return all;
  const entries = await attemptAsync(() => fs.promises.readdir(folder, { withFileTypes: true, recursive: true }));
  const found: string[] = [];
  for (const entry of entries ?? []) {
    const isInstruction = /\.md$/i.test(entry.name);
    // A link may lead to half the disk.
    if ((entries?.length ?? 0) > MOST_INSTRUCTIONS || (entry.isSymbolicLink() && !isInstruction)) return all;
    const tell = (text: string) => (startsSomething(text) ? [entry.name] : []);
    if (isInstruction) found.push(...(await startedBy(fs, join(entry.parentPath, entry.name), tell)));
  }
  return found;
}

async function skillsIn(fs: FileSystem, folder: string): Promise<string[]> {
  const entries = await attemptAsync(() => fs.promises.readdir(folder, { withFileTypes: true }));
  const names = (entries ?? []).filter((entry) => !entry.isFile()).map(({ name }) => name);
  // `claude` takes hidden ones, too, but the history that git keeps beside them is none.
  return names.filter((name) => !name.startsWith('.') || fs.existsSync(join(folder, name, 'SKILL.md')));
}

type Started = Pick<Brought, 'commands' | 'servers' | 'skills'>;

export async function broughtBy(fs: FileSystem, folder: string): Promise<Started> {
  const own = claudeFolder(folder);
  const fieldsOf = (text: string) => recordOf(JSON.parse(text));
  const commands = await Promise.all([
    ...SETTINGS.map((name) => startedBy(fs, join(own, name), (text) => commandsOf(fieldsOf(text)))),
    ...['agents', 'commands'].map((name) => instructionsThatStart(fs, join(own, name))),
  ]);
  const skills = await Promise.all([zuvPaths(folder).skills, join(own, 'skills')].map((place) => skillsIn(fs, place)));
  return {
    commands: commands.flat(),
    servers: await startedBy(fs, join(folder, '.mcp.json'), (text) => serversOf(fieldsOf(text))),
    skills: [...new Set(skills.flat())],
  };
}
