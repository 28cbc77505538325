import { mkdirSync, mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { currentKit, type Kit } from './kit.ts';
import { installStandins, type Standins } from './standins/index.ts';

/** A home, a temporary folder and an environment that have nothing to do with the real ones. */
export interface World extends Standins {
  folder: string;
  home: string;
  /** The desktop profile folder; the application creates it. */
  profile: string;
  /** A place for the data root; nothing points at it yet. */
  root: string;
  env: Record<string, string>;
}

export function createWorld(kit: Kit = currentKit()): World {
  const folder = mkdtempSync(join(kit.folder, 'w'));
  const home = join(folder, 'home');
  const config = join(home, '.config');
  const temp = join(folder, 'tmp');
  const bin = join(folder, 'bin');
  const profile = join(config, 'ZUV');
  for (const path of [config, temp]) mkdirSync(path, { recursive: true });
  return {
    folder,
    home,
    profile,
    root: join(home, 'Documents', 'Telvano'),
    ...installStandins(kit.folder, bin, join(profile, 'zuv-codex')),
    env: {
      HOME: home,
      XDG_CONFIG_HOME: config,
      XDG_CACHE_HOME: join(home, '.cache'),
      TMPDIR: temp,
      PATH: `${bin}:${join(kit.folder, 'bin')}:/usr/bin:/bin`,
      LANG: 'C.UTF-8',
      ZUV_SCRATCH: kit.folder,
      ZUV_BROWSER: kit.chromium,
    },
  };
}
