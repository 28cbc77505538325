// The application's own Claude token. The CLI's sign-in is shared by every program of the user; this one is not.
import { join } from 'node:path';
import { type Answer, attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Tail } from '../../../base/tail.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { claudeProgram, cliPaths } from '../cli-paths.ts';
import type { SignInPorts } from './ports.ts';
import { removeSecret } from './remove.ts';

const CLAUDE_TOKEN_SHAPE = /^[\w.~+/-]{40,4096}={0,2}$/;

const MALFORMED = 'Ese token no tiene el formato esperado.';
const NO_TOKEN_PRINTED = 'La sesión de Claude no devolvió ningún token. Vuelve a intentarlo.';

export interface ClaudeToken {
  /** The token; the empty text when the application holds none. The file is read once. */
  zuvClaudeToken(): string;
  storeZuvClaudeToken(token: string): Answer;
  /** Forgets the token. No child gets it any more, even when the answer says that its file could not be removed. */
  forgetZuvClaudeToken(): Answer;
  /** Lets the CLI mint a token in the browser, for as long as the user needs, and stores it. */
  setUpClaudeToken(): Promise<Answer>;
}

function tokenIn(value: unknown): string {
  const text = textOf(value).trim();
  return CLAUDE_TOKEN_SHAPE.test(text) ? text : '';
}

/** The last token in the output. It stands alone on its line. What a cut left of a line may only look like one. */
function lastTokenIn({ text, cut }: Tail): string | undefined {
  return text
    .split('\n')
    .slice(cut ? 1 : 0)
    .findLast(tokenIn);
}

export function createClaudeToken(
  { services: { fs, clock }, profile }: MainContext,
  ports: Pick<SignInPorts, 'secrets' | 'clis'>,
  onChange: () => void,
): ClaudeToken {
  const file = join(profile, 'claude-oauth.enc');
  let _claudeTokenCache: string | null = null;

  function hold(token: string): void {
    _claudeTokenCache = token;
    onChange();
  }

  function storeZuvClaudeToken(given: string): Answer {
    const token = tokenIn(given);
    if (!token) return { ok: false, error: MALFORMED };
    try {
      ports.secrets.writeEncStore(file, JSON.stringify({ token, at: clock.now() }));
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
    hold(token);
    return { ok: true };
  }

  return {
    zuvClaudeToken() {
      _claudeTokenCache ??= tokenIn(recordOf(parseJson(attempt(() => ports.secrets.readEncStore(file)))).token);
      return _claudeTokenCache;
    },
    storeZuvClaudeToken,
    forgetZuvClaudeToken() {
      hold('');
      return removeSecret(fs, file);
    },
    // Nothing that the program prints leaves this function: any of it may be a credential.
    async setUpClaudeToken() {
      const output = await attemptAsync(async () => {
        const child = ports.clis.spawn(await claudeProgram(), ['setup-token'], {
          env: { ...cliPaths.CLAUDE_ENV },
          stdio: ['ignore', 'pipe', 'pipe'],
        });
        return outputOf(clock, child);
      });
      const token = output && lastTokenIn(output.stdout);
      return token ? storeZuvClaudeToken(token) : { ok: false, error: NO_TOKEN_PRINTED };
    },
  };
}
