/*
 * Builds the environment and the arguments for one run of Meta's CLI. Variables pass by an
 * allow-list and HOME is set to the given folder. The arguments carry the path of the prompt, not
 * its text, and readOnly chooses between the restrictions and --yolo.
 */
import type { EffortLevel } from '../../../../accounts/effort-levels.ts';
import type { ModelId } from '../../../../accounts/records.ts';
import type { Environment } from '../../../../base/main/services.ts';
import { MUSE_ID, museSlug } from './texts.ts';

/**
 * The anchors enclose the whole group, so a name must match in full: LC_ALL passes, MY_PATH does
 * not.
 */
const MUSE_ENV_OK = new RegExp(
  `^(?:${[
    'PATH|USER|LOGNAME|SHELL|LANG|LANGUAGE|TERM|TZ|SSL_CERT_FILE|SSL_CERT_DIR|NODE_EXTRA_CA_CERTS',
    'HTTP_PROXY|HTTPS_PROXY|NO_PROXY|http_proxy|https_proxy|no_proxy',
    '(?:LC|CONECTOR)_[A-Z_]+',
  ].join('|')})$`,
);

/**
 * The environment of Meta's CLI. It lacks TMPDIR: the CLI refuses a temporary folder inside its workspace, and that may
 * hold our profile.
 */
export function buildMuseEnv(baseEnv: Environment, home: string): Environment {
  const kept = Object.entries(baseEnv).filter(([name, value]) => typeof value === 'string' && MUSE_ENV_OK.test(name));
  return { ...Object.fromEntries(kept), HOME: home };
}

export interface MuseCall {
  model: ModelId;
  readOnly: boolean;
  cwd: string;
  promptFile: string;
  effort: EffortLevel;
}

const ONLY_READ = [
  '--trust-workspace',
  '--disable-approval',
  ...['--approval-mode', 'never'],
  '--disable-write',
  '--disable-shell',
];

export function buildMuseArgs({ model, readOnly, cwd, promptFile, effort }: MuseCall): string[] {
  const slug = museSlug(model);
  // The slug is tested because it, not the prefixed id, becomes an argument.
  if (!MUSE_ID.test(slug)) throw new Error('Meta model id is invalid');
  return [
    ...['exec', '--json', '--no-session-log'],
    ...['--workspace', cwd, '--prompt-file', promptFile, '--model', slug, '--reasoning-effort', effort],
    ...(readOnly ? ONLY_READ : ['--yolo']),
  ];
}
