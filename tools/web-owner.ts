import { spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { messageOf } from '../src/base/answer.ts';
import { PRIVATE_FOLDER, writeFileWhole } from '../src/base/main/write.ts';
import { MiB } from '../src/base/sizes.ts';
import { OWNER_FILE, saveOwner } from '../src/web/main/owner.ts';
import { noteRootMoved } from '../src/workspaces/main/moves.ts';
import { readNote } from '../src/workspaces/main/notes.ts';
import { idOf, lastRootId } from '../src/workspaces/main/root-id.ts';

const USAGE = `Makes the sign-in of a Telvano that runs on a server, and its data folder:

  ZUV_WEB_USER_DATA=/srv/telvano/profile npm run web-owner -- /srv/telvano/data

It reads the user name and twice the password, a line each. Without the folder it only changes the sign-in. Both paths
are whole ones, from "/" on.`;

function refuse(sentence: string): 1 {
  console.error(sentence);
  return 1;
}

async function readAnswers(): Promise<string[]> {
  const isTyped = process.stdin.isTTY;
  const echo = (shown: boolean) =>
    isTyped && spawnSync('stty', [shown ? 'echo' : '-echo'], { stdio: ['inherit', 'ignore', 'ignore'] });
  // Ctrl+C would leave a terminal that shows nothing.
  process.once('SIGINT', () => {
    echo(true);
    process.exit(130);
  });
  const lines = createInterface({ input: process.stdin });
  const next = lines[Symbol.asyncIterator]();
  const answers: string[] = [];
  try {
    for (const question of ['User name: ', 'Password: ', 'The same password again: ']) {
      if (isTyped) process.stdout.write(question);
      echo(answers.length === 0);
      const { value = '' } = await next.next();
      if (isTyped && answers.length > 0) process.stdout.write('\n');
      answers.push(value);
    }
  } finally {
    echo(true);
    lines.close();
  }
  return answers;
}

/** Node's own way to make the parents as well never ends where nothing can be made, as in /proc. */
function makeFolder(path: string, mode?: number): void {
  if (fs.statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  makeFolder(dirname(path), mode);
  fs.mkdirSync(path, { mode });
}

function pointAt(root: string, pointer: string, profile: string): void {
  const context = { services: { fs }, profile };
  const known = readNote(fs, pointer, MiB);
  const id = idOf(fs, root);
  // The same data in another place, as after its way from a desktop: chats and workspaces have to follow.
  if (known && known !== root && id && id === lastRootId(context)) noteRootMoved(context, known);
  writeFileWhole(fs, pointer, root);
}

/** Answers where the data lies. */
async function prepare(profile: string, root: string | undefined, login: string, password: string): Promise<string> {
  const pointer = join(profile, 'zuv-root');
  const folder = join(profile, 'web');
  makeFolder(folder, PRIVATE_FOLDER);
  fs.chmodSync(folder, PRIVATE_FOLDER);
  if (root) {
    makeFolder(root);
    // Links on the way are for people: the server keeps to the real place.
    pointAt(fs.realpathSync(root), pointer, profile);
  }
  await saveOwner({ fs }, process.env.ZUV_WEB_OWNER_FILE || join(folder, OWNER_FILE), login, password);
  return fs.readFileSync(pointer, 'utf8');
}

export async function run([root]: string[]): Promise<number> {
  const profile = process.env.ZUV_WEB_USER_DATA ?? '';
  const hasRoot = root ? isAbsolute(root) : fs.existsSync(join(profile, 'zuv-root'));
  if (!isAbsolute(profile) || !hasRoot) return refuse(USAGE);
  if (process.getuid?.() === 0) console.warn('You are root: only a server that runs as root can read what this makes.');
  const [login = '', password = '', again] = await readAnswers();
  if (!login.trim() || !password) return refuse('A user name and a password are needed.');
  if (password !== again) return refuse('The two passwords differ.');
  try {
    const data = await prepare(profile, root, login.trim(), password);
    console.log(`${login.trim()} can sign in now. The data lies in ${data}.`);
    return 0;
  } catch (failure) {
    return refuse(messageOf(failure));
  }
}
