// What the child of a compatible house may know. Nothing of another house's sign-in is among it.
import { startReal } from '../../../../accounts/main/placed-claude.ts';
import {
  CLAUDE_ENDPOINT_ENV,
  CLAUDE_KEY_ENV,
  PROVIDER_CREDENTIAL_ENV,
} from '../../../../accounts/main/provider-variables.ts';
import type { Environment } from '../../../../base/main/services.ts';
import { shellWord } from '../../../../base/paths.ts';
import type { CompatModel } from '../../claude/compat-houses.ts';
import { type BridgeAddresses, fail, urlDeLaCasa } from './endpoint.ts';
import { ANSWER_WAIT, isCompatProvider } from './houses.ts';

const PERMITIDA = new RegExp(
  `^(?:${[
    'PATH|HOME|USER|LOGNAME|SHELL|LANG|TERM|TZ|TMPDIR|CODEX_HOME|DISABLE_TELEMETRY|DISABLE_ERROR_REPORTING',
    'HTTP_PROXY|HTTPS_PROXY|NO_PROXY|http_proxy|https_proxy|no_proxy|SSL_CERT_FILE|SSL_CERT_DIR|NODE_EXTRA_CA_CERTS',
    '(?:LC|XDG|CONECTOR)_[A-Z_]+',
  ].join('|')})$`,
);
const SECRETA = new RegExp(
  [
    '^(?:.*_)?(?:API_KEY|KEY|AUTH_TOKEN|ACCESS_TOKEN|OAUTH_TOKEN|TOKEN|SECRET|PASSWORD|CREDENTIALS?)$',
    '_(?:BASE_URL|API_BASE)$',
    '^(?:ZUV_ENGINE|CLAUDE_CODE_USE_|AWS_|GOOGLE_)',
    '^ANTHROPIC_CUSTOM_HEADERS$',
  ].join('|'),
  'i',
);

/** The variables that name a model: the CLI's calls in the background, too, name only the house's own. */
export const MODEL_NAMES = [
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_DEFAULT_FABLE_MODEL',
  'ANTHROPIC_SMALL_FAST_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
];
/** What tells the CLI to work for the house. */
const HOUSE = [
  'ANTHROPIC_BASE_URL',
  ...MODEL_NAMES,
  'API_TIMEOUT_MS',
  'CLAUDE_CODE_API_KEY_HELPER_TTL_MS',
  'CLAUDE_CODE_DISABLE_EXPERIMENTAL_BETAS',
  'CLAUDE_ENV_FILE',
];
const PINNED = [...HOUSE, 'CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC', 'NO_PROXY', 'no_proxy', 'PATH'];

const THIS_COMPUTER = ['127.0.0.1', 'localhost'];
const KEY_FILE = /^\/[\w./-]{1,400}$/;

const isSecret = (name: string) =>
  name !== 'ANTHROPIC_BASE_URL' && (PROVIDER_CREDENTIAL_ENV.has(name) || SECRETA.test(name));

/**
 * Variables that the CLI would heed before the house's key, and takes up in the middle of a run. The names of other
 * houses are not among them: to the user's hooks an empty text is a key that is set, and hides their project's own.
 */
const WITHHELD = [...CLAUDE_KEY_ENV, ...CLAUDE_ENDPOINT_ENV].filter(isSecret);

const filtered = (env: Environment, isKept: (name: string) => boolean): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name, value]) => typeof value === 'string' && isKept(name)));

/** The hosts that no proxy serves, with this computer among them: a bridge is never reached through a proxy. */
function aroundProxies(list = ''): string {
  const others = list.split(',').map((item) => item.trim());
  return [...THIS_COMPUTER, ...others.filter((item) => item && !THIS_COMPUTER.includes(item))].join(',');
}

/** A checked copy: what the child really gets. */
export function entornoFinalCompat(given: Environment, bridges: BridgeAddresses): Environment {
  const provider = given.ZUV_CASA_COMPAT;
  if (!isCompatProvider(provider)) fail('casa_compat_desconocida');
  const env = filtered(given, (name) => !isSecret(name));
  if (provider === 'kimi' || provider === 'glm') {
    urlDeLaCasa(provider, env.ANTHROPIC_BASE_URL);
    return env;
  }
  if (!env.ANTHROPIC_BASE_URL || env.ANTHROPIC_BASE_URL !== bridges[provider]()) {
    fail('casa_compat_direccion_inesperada');
  }
  return { ...env, NO_PROXY: aroundProxies(env.NO_PROXY), no_proxy: aroundProxies(env.no_proxy) };
}

export function entornoCompat(
  baseEnv: Environment,
  { provider, id }: CompatModel,
  base: string,
  bridges: BridgeAddresses,
): Environment {
  const env = {
    ...filtered(baseEnv, (name) => PERMITIDA.test(name) && !SECRETA.test(name)),
    ...Object.fromEntries(MODEL_NAMES.map((name) => [name, id])),
    ANTHROPIC_BASE_URL: base,
    API_TIMEOUT_MS: String(ANSWER_WAIT),
    // The CLI asks its key helper again every two minutes, so that a renewed key reaches it in time.
    CLAUDE_CODE_API_KEY_HELPER_TTL_MS: '120000',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    // Otherwise the CLI leaves it to the service to put in the tools that the model has looked up. Only Anthropic's can.
    CLAUDE_CODE_DISABLE_EXPERIMENTAL_BETAS: '1',
    ZUV_CASA_COMPAT: provider,
  };
  return entornoFinalCompat(env, bridges);
}

export const isKeyFilePath = (file: string): boolean => KEY_FILE.test(file) && !file.includes('..');

const FORGOTTEN = ['ZUV_CASA_COMPAT', ...HOUSE, ...PROVIDER_CREDENTIAL_ENV, ...CLAUDE_ENDPOINT_ENV];

/**
 * The file that CLAUDE_ENV_FILE names, which the CLI runs before each of the agent's commands. A `claude` among them is
 * the user's own, and would otherwise send his sign-in to the house. `own` are the variables of his settings: the keys
 * among them are empty by now, which to a program is a key that is set. `programs` is the folder of `ownClaude`, which
 * nothing that an agent starts may take for an installed program.
 */
export function beforeCommands(own: string[], programs: string): string {
  const emptied = own.filter((name) => /^[A-Za-z_]\w*$/.test(name) && isSecret(name));
  return `unset ${[...FORGOTTEN, ...emptied].join(' ')}
ZUV_PROGRAMAS=${shellWord(`${programs}:`)}
PATH=\${PATH//"$ZUV_PROGRAMAS"/}
unset ZUV_PROGRAMAS
`;
}

/**
 * The same for the user's hooks and MCP servers, before which the CLI runs no such file: a `claude` to lead their
 * search path. Whoever has forgotten the house already may have chosen a key since.
 */
export const ownClaude = (program: string): string =>
  `#!/bin/sh\n[ -z "$ZUV_CASA_COMPAT" ] || unset ${FORGOTTEN.join(' ')}\n${startReal(program)}`;

/**
 * The settings for the command line, which outrank every settings file, so that a project's own redirects nothing.
 * `env` is the child's, over that of the user's own settings file.
 */
export function ajustesCompat(tokenFile: string, env: Environment): string {
  if (!isKeyFilePath(tokenFile)) fail('casa_compat_ruta_invalida');
  const pinned = PINNED.flatMap((name) => (typeof env[name] === 'string' ? [[name, env[name]]] : []));
  // An empty text stands for none.
  const withheld = [...WITHHELD, ...Object.keys(env).filter(isSecret)].map((name) => [name, '']);
  return JSON.stringify({
    apiKeyHelper: `cat '${tokenFile}'`,
    env: Object.fromEntries([...pinned, ...withheld]),
    // The user's command would add what signs him in at his own gateway to every request.
    customHeadersHelper: '',
  });
}
