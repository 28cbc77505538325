import { mkdirSync, mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { currentKit, type Kit } from './kit.ts';

/** A home, a temporary folder and an environment that have nothing to do with the real ones. */
export interface World {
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
  for (const path of [config, temp]) mkdirSync(path, { recursive: true });
  return {
    folder,
    home,
    profile: join(config, 'ZUV'),
    root: join(home, 'Documents', 'Telvano'),
    env: {
      HOME: home,
      XDG_CONFIG_HOME: config,
      TMPDIR: temp,
      PATH: `${join(kit.folder, 'bin')}:/usr/bin:/bin`,
      LANG: 'C.UTF-8',
      ZUV_SCRATCH: kit.folder,
      ZUV_BROWSER: kit.chromium,
    },
  };
}
