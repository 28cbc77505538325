// Signing in on a server, whose user has his browser elsewhere. The providers' own programs run as they do on a desktop,
// but each tells its link instead of opening it.
import { join } from 'node:path';
import type { Answer } from '../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import type { Environment } from '../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { claudeFolder } from '../../../workspaces/main/links/names.ts';
import { codexHome } from '../cli-homes.ts';
import { claudeProgram, cliPaths } from '../cli-paths.ts';
import type { StageListener, WebAuthProvider, WebAuthSpec } from '../ports.ts';
import { scrubProviderCredentialEnv } from '../provider-variables.ts';
import type { ClaudeSignIn } from './claude.ts';
import type { CodexSignIn } from './codex.ts';
import type { SignInPorts } from './ports.ts';

interface Parts {
  claude: Pick<ClaudeSignIn, 'ensureClaude'>;
  codex: Pick<CodexSignIn, 'codexAuthFileOk' | 'codexAuthStamp' | 'codexAuthInfo'>;
  codexEnv(): Environment;
  webAuthComplete(provider: WebAuthProvider): Promise<void>;
}

/** What the page's sign-in buttons do there. */
export interface WebAuth {
  signInToClaude(): Promise<Answer>;
  signInToChatGpt(): Promise<Answer<{ email: string }>>;
  cancelChatGpt(): void;
}

export function createWebAuth(
  context: MainContext,
  { clis, web }: Pick<SignInPorts, 'clis' | 'web'>,
  parts: Parts,
): WebAuth {
  const { services, profile } = context;
  const { fs, env, folders } = services;
  const { claude, codex, codexEnv, webAuthComplete } = parts;
  const tellStage: StageListener = (text) => context.sendToPage('codex:stage', text);

  async function claudeSpec(): Promise<WebAuthSpec> {
    await claude.ensureClaude(tellStage);
    const file = join(env.CLAUDE_CONFIG_DIR || claudeFolder(folders.home), '.credentials.json');
    const read = () => {
      const stored = readFileBounded(fs, file, MiB);
      return stored.ok ? stored.text : '';
    };
    const before = sha256Hex(read());
    return {
      bin: await claudeProgram(),
      args: ['--setting-sources', '', 'auth', 'login'],
      env: scrubProviderCredentialEnv({ ...cliPaths.CLAUDE_ENV, CLAUDE_CODE_SAFE_MODE: '1' }),
      cwd: profile,
      verify() {
        const stored = read();
        const { accessToken } = recordOf(recordOf(parseJson(stored)).claudeAiOauth);
        return textOf(accessToken) !== '' && sha256Hex(stored) !== before;
      },
    };
  }

  async function codexSpec(): Promise<WebAuthSpec> {
    await clis.ensureCodex(tellStage);
    tellStage('');
    const home = codexHome(profile);
    fs.mkdirSync(home, { recursive: true, mode: PRIVATE_FOLDER });
    const before = codex.codexAuthStamp();
    return {
      bin: cliPaths.CODEX_BIN,
      args: ['login', '--device-auth'],
      env: codexEnv(),
      cwd: home,
      verify: () => codex.codexAuthFileOk() && codex.codexAuthStamp() !== before,
    };
  }

  const signIn = (provider: WebAuthProvider, prepare: () => Promise<WebAuthSpec>) =>
    web.start(provider, { prepare, complete: () => webAuthComplete(provider) });

  return {
    signInToClaude: () => signIn('claude', claudeSpec),
    async signInToChatGpt() {
      const answer = await signIn('codex', codexSpec);
      return answer.ok ? { ok: true, email: codex.codexAuthInfo().email } : answer;
    },
    cancelChatGpt: () => web.stop('codex'),
  };
}
