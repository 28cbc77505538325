// Puts a lease where its CLI reads it, in the current base folder, and takes it away again.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import { APP_NAME } from '../../../base/product.ts';
import { MiB } from '../../../base/sizes.ts';
import type { Provider, ProviderCredential } from '../../records.ts';
import { subscriptionCodexHome } from '../cli-homes.ts';
import type { CodexHome } from '../codex-home/index.ts';
import type { CredentialInstaller } from '../ports.ts';
import { LEASED_CODEX_TOKEN } from '../provider-variables.ts';
import { baseSuscripciones } from '../turn-scope.ts';
import type { PrivateFiles } from './private-files.ts';
import { refuseEndedTurn } from './turns.ts';

const CODEX_PROVIDER = 'zuv_subscription';
const ACCOUNT_HEADER = 'chatgpt-account-id';

export interface InstallationPorts {
  codexHome: Pick<CodexHome, 'leasedCodexModel' | 'enlazaSesionesCodex'>;
  installers: Record<'grok' | 'meta', CredentialInstaller>;
}

/** A TOML string. JSON's escapes are TOML's too, but TOML also forbids a bare DEL and half a surrogate pair. */
const quoted = (text: string) => JSON.stringify(Buffer.from(text).toString()).replaceAll('\x7f', '\\u007f');

export function createInstallation(profile: string, files: PrivateFiles, ports: InstallationPorts) {
  const codexConfigFile = () => join(subscriptionCodexHome(profile), 'config.toml');

  function writeSubscriptionCodexConfig({ access_token, api_base, headers, account_id }: ProviderCredential): void {
    const [endpoint, account] = [textOf(api_base), textOf(headers?.[ACCOUNT_HEADER])];
    if (!access_token || !endpoint || !account) throw new Error('codex_subscription_credential_incomplete');
    const { model, effort } = ports.codexHome.leasedCodexModel();
    const lines = [
      `model = ${quoted(model)}`,
      `model_reasoning_effort = ${quoted(effort)}`,
      `model_provider = "${CODEX_PROVIDER}"`,
      `[model_providers.${CODEX_PROVIDER}]`,
      `name = "${APP_NAME} subscriptions"`,
      `base_url = ${quoted(endpoint)}`,
      `env_key = "${LEASED_CODEX_TOKEN}"`,
      'wire_api = "responses"',
      'supports_websockets = false',
      `[model_providers.${CODEX_PROVIDER}.http_headers]`,
      `"${ACCOUNT_HEADER}" = ${quoted(account)}`,
    ];
    files.writeSubscriptionFile(codexConfigFile(), `${lines.join('\n')}\n`, MiB);
    ports.codexHome.enlazaSesionesCodex(subscriptionCodexHome(profile), account_id);
  }

  /** Writes the lease's files. Claude and the compatible houses need none. Throws when the credential is not usable. */
  function install(credential: ProviderCredential): void {
    const { provider, cli_env, cli_file } = credential;
    if (provider === 'codex') {
      cli_env[LEASED_CODEX_TOKEN] = credential.access_token;
      delete cli_env.CODEX_ACCESS_TOKEN;
      writeSubscriptionCodexConfig(credential);
    } else if (provider === 'meta' || (provider === 'grok' && cli_file?.contents)) {
      ports.installers[provider].install(credential, baseSuscripciones(profile));
    }
  }

  function clear(provider: Provider): void {
    refuseEndedTurn();
    if (provider === 'codex') files.unlinkSubscriptionFile(codexConfigFile());
    if (provider === 'grok' || provider === 'meta') ports.installers[provider].clear(baseSuscripciones(profile));
  }

  return { install, clearSubscriptionCredentialFiles: (provider: Provider) => void attempt(() => clear(provider)) };
}
