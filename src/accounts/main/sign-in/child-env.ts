import type { Environment } from '../../../base/main/services.ts';
import { activeCodexHome, codexHome } from '../cli-homes.ts';
import { cliPaths } from '../cli-paths.ts';

/** Each answer is a fresh copy. The tracked starter adds a leased credential afterwards. */
export interface ChildEnvironments {
  /** The environment of `claude`: with the application's own token, if any, it ignores the user's global sign-in. */
  claudeSpawnEnv(extra?: Environment): Environment;
  /** The same with the application's own Codex home: for agents' tools and the ChatGPT sign-in. */
  codexEnv(): Environment;
  /**
   * The environment of a Codex turn. Its home is the leased account's while the current scope holds one. The
   * application's own Claude token goes along, for the reviews that Codex asks of `claude`; the user's does not.
   */
  codexRunEnv(): Environment;
}

/** `forCommands` adapts the environment of what runs an agent's commands. */
export function childEnvironments(
  profile: string,
  ownToken: () => string,
  forCommands = (env: Environment) => env,
): ChildEnvironments {
  function claudeSpawnEnv(extra?: Environment): Environment {
    const env = { ...cliPaths.CLAUDE_ENV, ...extra };
    const token = ownToken();
    if (token) {
      env.CLAUDE_CODE_OAUTH_TOKEN = token;
      delete env.ANTHROPIC_API_KEY;
    }
    return env;
  }

  return {
    claudeSpawnEnv,
    codexEnv: () => forCommands(claudeSpawnEnv({ CODEX_HOME: codexHome(profile) })),
    codexRunEnv: () =>
      forCommands(claudeSpawnEnv({ CODEX_HOME: activeCodexHome(profile), CLAUDE_CODE_OAUTH_TOKEN: undefined })),
  };
}
