/*
 * Turns platform, packaging and environment into the modes, the profile folder and the checked
 * paths that a start needs, and refuses the start by throwing. decideRunMode fixes the modes
 * first, then lets the function of the chosen mode find the profile, and a valid self-test
 * replaces that profile last. The local platform's folders are compared with the desktop profile
 * after links are followed, so that the two never share data. browserSwitches is separate, because
 * it looks into a profile already decided.
 */
import { basename, isAbsolute, join, resolve, sep } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { comparablePath } from '../../base/main/real-path.ts';
import type { Services } from '../../base/main/services.ts';
import { isAtOrBelow } from '../../base/paths.ts';
import { APP_NAME } from '../../base/product.ts';
import type { RunModes } from '../../bridge/main/context.ts';
import type { EngineLink, ServerKey } from '../../relay/main/index.ts';
import { CRYPTO_MARKER } from '../../vault/main/files.ts';

export interface RunMode {
  modes: RunModes;
  profile: string;
  /** Data roots that the environment names, already checked. */
  rootPreset: { selfTestRoot?: string; localDevRoot?: string };
  /** Where an engine on a server meets its web server. */
  engineLink?: EngineLink;
  /** The key of the local platform's web server. */
  serverKey?: ServerKey;
}

const desktopProfile = ({ folders }: Services) => join(folders.appData, 'ZUV');

const leadsIntoDesktopProfile = (services: Services, path: string) =>
  isAtOrBelow(comparablePath(services.fs, path), comparablePath(services.fs, desktopProfile(services)));

/** The folder that a developer names in the environment; empty when it does not count. */
function ZUV_LOCAL_DEV_DIR(services: Services, value = ''): string {
  // A packaged application takes no folder from the environment. An unset variable arrives as "",
  // which is not absolute, and ends here too.
  if (services.packaged || !isAbsolute(value)) return '';
  return leadsIntoDesktopProfile(services, resolve(value)) ? '' : resolve(value);
}

/**
 * A developer's folder that does not count falls back silently to the default one, but a default
 * that fails the checks below stops the start.
 */
function ZUV_LOCAL_PERFIL(services: Services): string {
  const folder =
    ZUV_LOCAL_DEV_DIR(services, services.env.ZUV_LOCAL_PROFILE) || join(services.folders.appData, 'Telvano 2');
  // lstat looks at the link itself, where stat would follow it and report a folder. A missing
  // folder gives undefined and passes.
  const status = services.fs.lstatSync(folder, { throwIfNoEntry: false });
  if (status && !status.isDirectory())
    throw new Error(`${APP_NAME}: ${folder} is not a real folder — refusing to start`);
  // Still needed for a real folder, since the desktop profile may itself be a link to it.
  if (leadsIntoDesktopProfile(services, folder)) {
    throw new Error(`${APP_NAME}: the profile resolves to the 1.5.x folder — refusing to start`);
  }
  return folder;
}

function webProfile({ env }: Services): string {
  const folder = env.ZUV_WEB_USER_DATA ?? '';
  if (!isAbsolute(folder)) {
    throw new Error('Absolute private web profile required: ZUV_WEB_USER_DATA takes its whole path, from "/" on');
  }
  return folder;
}

function engineLinkOf({ env }: Services): EngineLink {
  const [socketPath, tokenFile] = [env.ZUV_ENGINE_SOCKET ?? '', env.ZUV_ENGINE_TOKEN_FILE ?? ''];
  if (!isAbsolute(socketPath) || !isAbsolute(tokenFile)) {
    throw new Error(
      "Engine mode needs two absolute paths: ZUV_ENGINE_SOCKET, where the web server connects, and ZUV_ENGINE_TOKEN_FILE, which holds the SHA-256 of that server's token",
    );
  }
  return { socketPath, tokenFile };
}

/**
 * Gives the paths only if all three variables name an entry in the temporary folder with the
 * expected prefix; otherwise the self-test is off, without an error.
 */
function selfTestPaths({ env, packaged, fs, folders }: Services): { profile: string; root: string } | undefined {
  if (!packaged || env.ZUV_PACKAGED_MAIN_SELFTEST !== '1') return undefined;
  // The prefix test below compares with the real path, so variables that spell the folder through
  // a link do not match. If it cannot be resolved, no path passes.
  const temp = attempt(() => fs.realpathSync(folders.temp));
  // Rejected paths are removed and the rest move up, so a single bad one leaves `result`
  // undefined. With ROOT rejected, `root` holds the RESULT path, yet the check of all three fails.
  const [profile, root, result] = ['USER_DATA', 'ROOT', 'RESULT']
    .map((name) => resolve(env[`ZUV_PACKAGED_MAIN_SELFTEST_${name}`] ?? ''))
    .filter((path) => temp && path.startsWith(temp + sep) && basename(path).startsWith('zuv-packaged-main-'));
  return profile && root && result ? { profile, root } : undefined;
}

/**
 * Tells from the environment how the application runs, and where its profile lies. Throws, with the sentence for the
 * user, when the start must be refused.
 */
export function decideRunMode(services: Services): RunMode {
  const { env, platform, packaged } = services;
  const ZUV_WEB_MODE = platform === 'linux' && env.ZUV_WEB_MODE === '1';
  const ZUV_LOCAL = platform === 'darwin' && (packaged || env.ZUV_LOCAL !== '0');
  // Web mode excludes the relay on Linux, while the local platform brings it along.
  const ZUV_ENGINE_RELAY = ZUV_LOCAL || (platform === 'linux' && env.ZUV_ENGINE === 'relay' && !ZUV_WEB_MODE);
  const profileOfMode = ZUV_WEB_MODE ? webProfile : ZUV_LOCAL ? ZUV_LOCAL_PERFIL : desktopProfile;
  // Runs even when a self-test will replace the profile, so its refusals hold there too.
  const profile = profileOfMode(services);
  const selfTest = selfTestPaths(services);
  return {
    modes: { ZUV_WEB_MODE, ZUV_LOCAL, ZUV_ENGINE_RELAY, PACKAGED_MAIN_SELFTEST: selfTest !== undefined },
    profile: selfTest?.profile ?? profile,
    rootPreset: {
      selfTestRoot: selfTest?.root,
      localDevRoot: (ZUV_LOCAL && ZUV_LOCAL_DEV_DIR(services, env.ZUV_LOCAL_ROOT)) || undefined,
    },
    engineLink: ZUV_ENGINE_RELAY && !ZUV_LOCAL ? engineLinkOf(services) : undefined,
  };
}

export function browserSwitches({ fs }: Services, profile: string, serverKey?: ServerKey): string[] {
  return [
    // Once the encrypted stores have a key of their own, the browser must not ask the system's keychain either.
    ...(fs.existsSync(CRYPTO_MARKER(profile)) ? ['use-mock-keychain'] : []),
    ...(serverKey ? [`ignore-certificate-errors-spki-list=${serverKey.digest}`] : []),
  ];
}
