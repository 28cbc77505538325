import { attemptAsync } from '../../../base/answer.ts';
import { type Output, outputOf } from '../../../base/main/output.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { claudeProgram, cliPaths } from '../cli-paths.ts';
import type { SignInPorts } from './ports.ts';

/** Both act on the CLI's sign-in, which all of the user's programs share, and never on the application's own token. */
export interface ClaudeSignIn {
  /** The CLI opens the browser. Rejects unless it ends with code 0. */
  claudeLogin(): Promise<void>;
  /** Resolves however the CLI ends. */
  claudeLogout(): Promise<void>;
}

export function createClaudeSignIn(
  { services: { clock } }: MainContext,
  ports: Pick<SignInPorts, 'clis'>,
  onChange: () => void,
): ClaudeSignIn {
  async function run(verb: 'login' | 'logout', timeoutMs?: number): Promise<Output> {
    const program = await claudeProgram();
    const child = ports.clis.spawn(program, ['auth', verb], { env: { ...cliPaths.CLAUDE_ENV }, stdio: 'ignore' });
    return outputOf(clock, child, { timeoutMs }).finally(onChange);
  }

  return {
    async claudeLogin() {
      const { code } = await run('login');
      if (code !== 0) throw new Error(`login exited ${code}`);
    },
    async claudeLogout() {
      await attemptAsync(() => run('logout', waits.signOut));
    },
  };
}
