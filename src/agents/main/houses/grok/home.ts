// Where one provider keeps its things, and what its children may know.
import { delimiter, dirname, join, resolve } from 'node:path';
import type { Environment, Services } from '../../../../base/main/services.ts';
import { isAtOrBelow } from '../../../../base/paths.ts';
import type { GrokHome } from './parts.ts';

export interface GrokFolders {
  runtimeDir: string;
  userDataDir: string;
  /** Only its locale and terminal are taken over. */
  baseEnv: Environment;
}

/**
 * Any other variable of `baseEnv` is left behind: `env` below adds to these four only what it sets
 * itself and what its caller passes.
 */
const TAKEN_OVER = ['LANG', 'LC_ALL', 'LC_CTYPE', 'TERM'];
const SYSTEM_PATH = '/usr/bin:/bin:/usr/sbin:/sbin';

/** The deepest folder that contains both. */
export function commonDirectory(left: string, right: string): string {
  let folder = resolve(left);
  // Climbs from `left` one parent at a time until `right` lies at or below the folder: `/srv/app`
  // and `/srv/data/x` give `/srv`. If `left` already contains `right`, it is returned unchanged.
  while (!isAtOrBelow(resolve(right), folder)) folder = dirname(folder);
  return folder;
}

export function createGrokHome(
  { folders }: Pick<Services, 'folders'>,
  { runtimeDir, userDataDir, baseEnv }: GrokFolders,
): GrokHome {
  // One path outside the home folder is enough to make this false. The trusted root is then sought
  // from the parents of both paths, so it lies above each of them even when they are the same
  // folder.
  const isAtHome = [runtimeDir, userDataDir].every((path) => isAtOrBelow(resolve(path), folders.home));
  const binDir = join(runtimeDir, 'bin');
  const home = join(userDataDir, 'grok-home');
  const grokHome = join(home, '.grok');
  const tmpDir = join(grokHome, 'zuv-tmp');
  // A variable that is missing or empty is dropped rather than handed on as an empty value.
  const locale = Object.fromEntries(TAKEN_OVER.flatMap((name) => (baseEnv[name] ? [[name, baseEnv[name]]] : [])));
  return {
    runtimeDir,
    userDataDir,
    trustedRoot: isAtHome ? folders.home : commonDirectory(dirname(runtimeDir), dirname(userDataDir)),
    binDir,
    bin: join(binDir, 'grok'),
    home,
    grokHome,
    authFile: join(grokHome, 'auth.json'),
    binaryStampFile: join(grokHome, 'binary.json'),
    tmpDir,
    downloads: join(grokHome, 'downloads'),
    // `extra` is spread last, so a caller can replace even HOME or PATH for one child.
    env: (extra = {}) => ({
      ...locale,
      HOME: home,
      TMPDIR: tmpDir,
      GROK_BIN_DIR: binDir,
      PATH: `${binDir}${delimiter}${SYSTEM_PATH}`,
      ...extra,
    }),
    // Unlike `env`, this takes no extras, leaves `binDir` out of PATH and fixes the locale.
    installerEnv: () => ({ HOME: home, GROK_BIN_DIR: binDir, PATH: SYSTEM_PATH, TMPDIR: tmpDir, LANG: 'C.UTF-8' }),
  };
}
