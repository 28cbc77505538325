// Commands that only an administrator may run, on macOS alone.
import type { ChildProcess } from 'node:child_process';
import { isAbsolute, join } from 'node:path';
import { attempt, messageOf } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { type Output, outputOf } from '../../../base/main/output.ts';
import { readHeadUtf8, readTailUtf8 } from '../../../base/main/read.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { PrivilegedOutcome, PrivilegedRequest } from '../../channels.ts';
import { KEPT_PROJECT } from '../../kept.ts';
import { markOf } from '../../views.ts';
import { waits } from '../../waits.ts';
import type { CommandPorts } from '../ports.ts';
import type { VaultStore } from '../store.ts';
import { runnerScript } from './script.ts';
import { brokenOff, ERROR_MAX, refusal, throughDialog, throughSudo, type Way } from './ways.ts';

/** The names under which users keep the administrator's password. */
const PASSWORD_NAMES =
  /mac(?:os)?\s*admin|admin(?:istrator)?\s*(?:password|sudo)|sudo\s*password|contrase\S*\s*(?:de\s+)?admin/i;

/**
 * Finds the administrator's password: the first that is not blank, that nobody else has written, and that is not an
 * old one. None, too, while the vault cannot be read.
 */
function getMacAdminPasswordFromVault({ loadVault }: Pick<VaultStore, 'loadVault'>): string | undefined {
  const projects = [...(attempt(loadVault) ?? [])];
  return projects
    .filter(([project]) => project !== KEPT_PROJECT)
    .flatMap(([project, entries]) => [...entries].filter(([, item]) => !markOf(project, item)))
    .filter(([name]) => PASSWORD_NAMES.test(name))
    .map(([, { data }]) => data.trim())
    .find(Boolean);
}

const FOLDER_PREFIX = 'zuv-priv-';
const OUTPUT_MAX = 20_000;
const BYTES_PER_CHARACTER = 3;

const NOT_HERE = 'administrator commands are not available on this system; nothing was run';
const NO_PASSWORD = 'unattended admin requires a stored macOS admin password in the vault (none found)';

export function registerAdministratorCommands(
  { services, registry }: Pick<MainContext, 'services' | 'registry'>,
  vault: Pick<VaultStore, 'loadVault'>,
  ports: CommandPorts,
): void {
  const { clock, fs, folders, platform } = services;

  const remove = (folder: string) => void attempt(() => fs.rmSync(folder, { recursive: true, force: true }));

  const isFolder = (path: string) => isAbsolute(path) && attempt(() => fs.statSync(path).isDirectory()) === true;

  function wayFor(script: string, mode: PrivilegedRequest['mode']): Way | undefined {
    const mayUseStored = mode === 'unattended' || mode === 'auto';
    const password = mayUseStored ? getMacAdminPasswordFromVault(vault) : undefined;
    if (password) return throughSudo(script, password);
    return mode === 'unattended' ? undefined : throughDialog(script);
  }

  /** What the command prints. Nothing when it was stopped. */
  async function outputUnlessStopped(child: ChildProcess, folder: string, reqId = ''): Promise<Output | undefined> {
    const key = `${reqId}_admin`;
    const run = { kill() {} };
    const stopped = new Promise<undefined>((resolve) => {
      run.kill = () => {
        // At once, for the application may be about to exit.
        remove(folder);
        resolve(undefined);
      };
    });
    ports.registerRun(key, run);
    const ended = outputOf(clock, child, { timeoutMs: waits.administratorCommand });
    const output = await Promise.race([ended, stopped]).finally(() => ports.removeRun(key, run));
    if (!output || output.timedOut) ports.processes.killTree(child);
    return output;
  }

  async function runIn(folder: string, { command, cwd, mode, reqId }: PrivilegedRequest): Promise<PrivilegedOutcome> {
    const [script, output] = [join(folder, 'run.sh'), join(folder, 'out.log')];
    const workFolder = cwd && isFolder(cwd) ? cwd : (ports.dataRoot() ?? folders.home);
    fs.writeFileSync(script, runnerScript({ text: command, workFolder, output }), { mode: PRIVATE_FOLDER });
    // The administrator only writes into it, so it stays the user's to read.
    fs.writeFileSync(output, '', { mode: PRIVATE });

    const way = wayFor(script, mode);
    if (!way) return refusal(NO_PASSWORD);
    const stdio = [way.input ? 'pipe' : 'ignore', 'ignore', 'pipe'] as const;
    const child = ports.processes.spawn(way.program, way.args, { detached: true, stdio: [...stdio] });
    child.stdin?.end(way.input);
    const ended = await outputUnlessStopped(child, folder, reqId);
    if (!ended) return brokenOff('administrator command stopped');
    if (ended.timedOut) return brokenOff('administrator command timed out');
    if (ended.code !== 0) {
      // The elevated shell keeps what the command itself has to say.
      const said = readTailUtf8(fs, output, ERROR_MAX * BYTES_PER_CHARACTER)
        .trim()
        .slice(-ERROR_MAX);
      return said ? brokenOff(said) : way.explain(ended.stderr.text);
    }
    const beginning = readHeadUtf8(fs, output, OUTPUT_MAX * BYTES_PER_CHARACTER, { keepPartialLine: true });
    return { ok: true, output: beginning.slice(0, OUTPUT_MAX) };
  }

  async function runPrivileged(request: PrivilegedRequest): Promise<PrivilegedOutcome> {
    if (platform !== 'darwin') return { ...refusal(NOT_HERE), unavailable: true };
    if (!request.command?.trim()) return refusal('empty command');
    try {
      const folder = fs.mkdtempSync(join(folders.temp, FOLDER_PREFIX));
      return await runIn(folder, request).finally(() => remove(folder));
    } catch (failure) {
      return refusal(messageOf(failure));
    }
  }

  /** Removes what a crash has left, for a command may hold a secret. The folder of one that runs is younger. */
  function removeLeftBehind(): void {
    const latest = clock.now() - waits.administratorCommand - MINUTE;
    for (const name of fs.readdirSync(folders.temp)) {
      const folder = join(folders.temp, name);
      if (name.startsWith(FOLDER_PREFIX) && fs.lstatSync(folder).mtimeMs < latest) remove(folder);
    }
  }

  registry.handle('privileged:run', runPrivileged);
  if (platform === 'darwin') {
    clock.after(waits.administratorCommand + 2 * MINUTE, () => attempt(removeLeftBehind));
  }
}
