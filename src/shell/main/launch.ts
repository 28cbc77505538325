import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { attempt, messageOf } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import type { Environment, FileSystem, Services } from '../../base/main/services.ts';
import { locateChromium, versionComplaint } from './chromium.ts';
import { laneFolderOf } from './lane.ts';
import { createPipe, type Session } from './pipe.ts';
import { clearSingleton, endStrayBrowser } from './singleton.ts';
import { allSwitches, browserFolderOf } from './switches.ts';
import { waits } from './waits.ts';

/** In bytes. Chromium puts a socket two levels below its temporary folder, and a socket's path is short. */
const LONGEST_TEMP_FOLDER = 55;

export interface BrowserProcess {
  session: Session;
  /** Rejects with one sentence for the user when this browser cannot serve. */
  started: Promise<void>;
  /** Settles with the exit code, which a browser that a signal has ended lacks. */
  ended: Promise<number | undefined>;
  kill(): void;
}

function browserEnvironment(env: Environment): Environment {
  const tooLong = Buffer.byteLength(env.TMPDIR ?? '') > LONGEST_TEMP_FOLDER;
  // Until its first frame, a window has the colour of the desktop's theme: a light one would flash.
  return { GTK_THEME: 'Adwaita:dark', ...env, ...(tooLong && { TMPDIR: '/tmp' }) };
}

/**
 * Writes Chromium's first preferences, which it then keeps. No switch turns printing off, and its preview covers and
 * blocks the page.
 */
function seedPreferences(fs: FileSystem, folder: string): void {
  fs.mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const preferences = JSON.stringify({ printing: { enabled: false } });
  fs.writeFileSync(join(folder, 'Default', 'Preferences'), preferences, { flag: 'wx', mode: 0o600 });
}

/** Chromium's last error, without the process numbers and source file before it. */
function lastWords(output: string): string | undefined {
  const lines = output.split('\n').filter((line) => line.trim() && !/dbus|crashpad/i.test(line));
  const telling = lines.findLast((line) => /FATAL|Missing X server/.test(line)) ?? lines.at(-1);
  return telling?.replace(/^\[.*?\] /, '').replace(/\.?\s*$/, '');
}

/** Starts Chromium. Throws one sentence for the user when there is no browser. */
export function launch(
  services: Services,
  profile: string,
  extraSwitches: readonly string[],
  env: Environment,
): BrowserProcess {
  const { fs, clock } = services;
  const found = locateChromium(fs, env);
  if (!found.ok) throw new Error(found.error);
  const folder = browserFolderOf(profile);
  endStrayBrowser(fs, folder);
  clearSingleton(fs, folder);
  fs.rmSync(laneFolderOf(profile), { recursive: true, force: true });
  fs.mkdirSync(laneFolderOf(profile), { recursive: true, mode: 0o700 });
  attempt(() => seedPreferences(fs, folder));

  const child = services.spawn(found.path, allSwitches(services, profile, extraSwitches), {
    cwd: profile,
    env: browserEnvironment(env),
    // In a group of its own, a Ctrl+C in the terminal does not end it before the page has saved.
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  const pipe = createPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  let output = '';
  child.stderr?.on('data', (chunk) => {
    output = `${output}${chunk}`.slice(-8000);
  });
  const outputEnded = new Promise((resolve) => child.stderr?.on('close', resolve));

  let killed = false;
  function kill(): void {
    if (killed) return;
    killed = true;
    attempt(() => child.pid && process.kill(-child.pid, 'SIGKILL'));
    clearSingleton(fs, folder);
  }

  const ended = new Promise<number | undefined>((resolve) => {
    function finish(code: number | null): void {
      kill();
      resolve(code ?? undefined);
      pipe.close();
    }
    child.on('exit', finish).on('error', (failure) => {
      output = messageOf(failure);
      finish(null);
    });
  });

  async function checkVersion(path: string): Promise<void> {
    const asked = pipe.browser.send<{ product: string }>('Browser.getVersion');
    const version = await within(clock, waits.browserStart, asked, undefined).catch(async () => {
      await within(clock, waits.browserEnd, outputEnded, undefined);
      throw new Error(`${path} could not be started: ${lastWords(output) ?? 'it ended at once'}.`);
    });
    if (!version) throw new Error(`${path} was started but does not answer.`);
    const complaint = versionComplaint(path, version.product);
    if (complaint) throw new Error(complaint);
  }

  return { session: pipe.browser, started: checkVersion(found.path), ended, kill };
}
