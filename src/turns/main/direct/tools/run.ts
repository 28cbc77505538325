// Shell commands: past the home-folder guard, then past the user.
import { unlessAbsent } from '../../../../base/main/status.ts';
import { MiB } from '../../../../base/sizes.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { waits } from '../../../waits.ts';
import { barreLaCarpetaPersonal } from '../home-sweep/index.ts';
import type { DirectPorts } from '../ports.ts';
import { optionalText, requiredText, resolvePath, type Tool, type ToolScope } from './tool.ts';

const OUTPUT_CAP = 4 * MiB;
const ANSWER_CAP = 20_000;

const DENIED = 'Command denied by the user. Do not retry it.';

const sweepsHome = (part: string) =>
  `Not run: "${part}" walks the whole home folder, and macOS then opens a permission window for ` +
  'Photos/Documents/Desktop that keeps coming back. Run it inside the project folder, or inside the exact folder ' +
  'you need (e.g. `find ~/Sync -name …`).';

type CommandPorts = Pick<DirectPorts, 'approveRun' | 'processes' | 'signIn'>;

export function commandTool({ services: { fs, folders } }: MainContext, ports: CommandPorts): Tool {
  /** Whether the user has allowed all commands, of every turn, until the application ends. */
  let runAlwaysAllowed = false;

  async function isApproved(command: string, cwd: string | undefined, scope: ToolScope): Promise<boolean> {
    if (runAlwaysAllowed) return true;
    const decision = await ports.approveRun(command, cwd, scope.reqId);
    if (scope.stopped()) return false;
    if (decision === 'session') runAlwaysAllowed = true;
    return decision === 'session' || decision === 'once';
  }

  function execute(command: string, cwd: string): Promise<string> {
    // With the application's Codex home, so that a `codex` command finds its configuration and sign-in.
    const env = ports.signIn.codexEnv();
    const options = { shell: '/bin/bash', cwd, env, timeout: waits.directCommand, maxBuffer: OUTPUT_CAP };
    return new Promise((resolve) => {
      ports.processes.exec(command, options, (failure, stdout, stderr) => {
        const printed = stderr ? `${stdout}\n${stderr}` : stdout;
        resolve((printed || failure?.message || '(no output)').slice(0, ANSWER_CAP));
      });
    });
  }

  return async (input, scope) => {
    const command = requiredText(input, 'command');
    const cwd = optionalText(input, 'cwd');
    const folder = resolvePath(cwd, scope, folders.home);
    const sweep = barreLaCarpetaPersonal(command, folder, folders.home);
    if (sweep) return sweepsHome(sweep);
    // The system would blame the shell instead: "spawn /bin/bash ENOENT".
    if (!unlessAbsent(() => fs.statSync(folder))?.isDirectory()) throw new Error(`Not a folder: ${folder}`);
    if (await isApproved(command, cwd, scope)) return execute(command, folder);
    scope.refusedLast = true;
    return DENIED;
  };
}
