import { attemptAsync } from '../../../base/answer.ts';
import { type Output, outputOf } from '../../../base/main/output.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { claudeProgram, cliPaths } from '../cli-paths.ts';
import type { StageListener } from '../ports.ts';
import type { ClaudeStatus } from './claude-status.ts';
import type { SignInPorts } from './ports.ts';

/** The CLI and its sign-in, which all of the user's programs share. The application's own token is another matter. */
export interface ClaudeSignIn {
  /** Installs the CLI where it is missing, and answers whether it was. Rejects when it still is. */
  ensureClaude(onStage: StageListener): Promise<boolean>;
  /** Signs in. The CLI opens the browser. Rejects unless it ends with code 0. */
  claudeLogin(): Promise<void>;
  /** Signs out. Resolves however the CLI ends. */
  claudeLogout(): Promise<void>;
}

export function createClaudeSignIn(
  { services: { clock, fs } }: MainContext,
  ports: Pick<SignInPorts, 'clis'>,
  { outdate, renew }: Pick<ClaudeStatus, 'outdate' | 'renew'>,
): ClaudeSignIn {
  async function run(verb: 'login' | 'logout', timeoutMs?: number): Promise<Output> {
    const program = await claudeProgram();
    const child = ports.clis.spawn(program, ['auth', verb], { env: { ...cliPaths.CLAUDE_ENV }, stdio: 'ignore' });
    return outputOf(clock, child, { timeoutMs }).finally(outdate);
  }

  const hasClaude = async () => fs.existsSync(await claudeProgram());

  return {
    async ensureClaude(onStage) {
      if (await hasClaude()) return false;
      try {
        await ports.clis.ensureRuntime(onStage);
      } catch (failure) {
        // Where nothing can be downloaded, the user may have installed it.
        if (!(await hasClaude())) throw failure;
        onStage('');
      }
      return true;
    },
    async claudeLogin() {
      const { code } = await run('login');
      if (code !== 0) throw new Error(`login exited ${code}`);
      renew();
    },
    async claudeLogout() {
      await attemptAsync(() => run('logout', waits.signOut));
      renew();
    },
  };
}
