// The two private homes in which Meta's CLI runs. Nothing is ever written through a link.
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import type { ProviderCredential } from '../../../../accounts/records.ts';
import { attempt } from '../../../../base/answer.ts';
import { randomBase36 } from '../../../../base/ids.ts';
import { parseJson, recordOf, textOf } from '../../../../base/json.ts';
import type { FileSystem } from '../../../../base/main/services.ts';
import { statusOf } from '../../../../base/main/status.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../../base/main/write.ts';
import { isBelow } from '../../../../base/paths.ts';
import type { MacServer } from '../../codex/records.ts';

const AUTH_FILE = '.config/muse/auth.json';
const SETTINGS_FILE = '.config/muse/settings.json';

/** Runs that may only read, and the list of models, have a home without any tools of the owner's Mac. */
export const museHomes = (metaRoot: string) => ({
  normal: join(metaRoot, 'muse'),
  soloLectura: join(metaRoot, 'muse-ro'),
});

/** Makes the folder when it is missing. False for anything but a plain folder. */
function ensurePlainFolder(fs: FileSystem, folder: string): boolean {
  const status = statusOf(fs, folder);
  if (!status) fs.mkdirSync(folder, { mode: PRIVATE_FOLDER });
  return !status || status.isDirectory();
}

function homePrivado(fs: FileSystem, metaRoot: string, home: string): string {
  const [root, place] = [resolve(metaRoot), resolve(home)];
  if (dirname(place) !== root) throw new Error('Private home outside the app folder');
  fs.mkdirSync(root, { recursive: true, mode: PRIVATE_FOLDER });
  if (!ensurePlainFolder(fs, place)) throw new Error('Private home is not a plain directory');
  if (fs.realpathSync(place) !== join(fs.realpathSync(root), basename(place))) {
    throw new Error('Private home resolves elsewhere');
  }
  return place;
}

const foldersBetween = (home: string, file: string): string[] =>
  relative(home, dirname(file))
    .split(sep)
    .filter(Boolean)
    .map((_, at, names) => join(home, ...names.slice(0, at + 1)));

/** Replaces a file without a flush: nothing here outlives its turn, and the main loop would wait for the disk. */
function replaceFile(fs: FileSystem, file: string, text: string): void {
  const draft = `${file}.${process.pid}.${randomBase36(10)}.tmp`;
  try {
    fs.writeFileSync(draft, text, { flag: 'wx', mode: PRIVATE });
    fs.renameSync(draft, file);
  } finally {
    attempt(() => fs.rmSync(draft, { force: true }));
  }
}

function escribeEnHome(fs: FileSystem, metaRoot: string, home: string, rel: string, text: string): string {
  const place = homePrivado(fs, metaRoot, home);
  const file = resolve(place, rel);
  if (!isBelow(file, place)) throw new Error('Private file outside its home');
  if (!foldersBetween(place, file).every((folder) => ensurePlainFolder(fs, folder))) {
    throw new Error('Private home path is not a plain directory');
  }
  if (statusOf(fs, file)?.isSymbolicLink()) throw new Error('Private file is a symlink');
  replaceFile(fs, file, text);
  return file;
}

function removeFromHome(fs: FileSystem, metaRoot: string, home: string, rel: string): void {
  const place = homePrivado(fs, metaRoot, home);
  const file = resolve(place, rel);
  const isPlain = foldersBetween(place, file).every((folder) => statusOf(fs, folder)?.isDirectory());
  if (isPlain && !statusOf(fs, file)?.isSymbolicLink()) fs.rmSync(file, { force: true });
}

type SessionFile = ProviderCredential['cli_file'];

function sessionText(given: SessionFile): string {
  const contents = given?.path === `~/${AUTH_FILE}` ? given.contents : undefined;
  return typeof contents === 'string' ? contents : (JSON.stringify(contents) ?? '');
}

/** What Meta's CLI signs in with; empty for a file that is none of its own. */
export const museToken = (given: SessionFile): string =>
  textOf(recordOf(recordOf(recordOf(parseJson(sessionText(given))).providers).meta).access_token);

export function writeMuseCredential(fs: FileSystem, metaRoot: string, given: SessionFile): void {
  const text = sessionText(given);
  if (!museToken(given)) throw new Error('Meta credential is invalid');
  for (const home of Object.values(museHomes(metaRoot))) escribeEnHome(fs, metaRoot, home, AUTH_FILE, text);
}

export function clearMuseCredential(fs: FileSystem, metaRoot: string): void {
  for (const home of Object.values(museHomes(metaRoot))) attempt(() => removeFromHome(fs, metaRoot, home, AUTH_FILE));
}

/** Prepares the home of a run, and answers it. */
export function prepareMuseHome(
  fs: FileSystem,
  metaRoot: string,
  mac: MacServer | null | undefined,
  readOnly: boolean,
): string {
  const { normal, soloLectura } = museHomes(metaRoot);
  const home = readOnly ? soloLectura : normal;
  const mcpServers = mac && !readOnly ? { mac: { command: mac.command, args: mac.args } } : {};
  escribeEnHome(fs, metaRoot, home, SETTINGS_FILE, JSON.stringify({ schema_version: 1, mcpServers }));
  escribeEnHome(fs, metaRoot, home, 'tmp/.zuv', '');
  return home;
}

/** Writes the prompt into a file for the CLI: an argument holds only so much, and everybody on the computer sees it. */
export const writeMusePrompt = (fs: FileSystem, metaRoot: string, home: string, prompt: string): string =>
  escribeEnHome(fs, metaRoot, home, `tmp/prompt-${process.pid}-${randomBase36(10)}.txt`, prompt);
