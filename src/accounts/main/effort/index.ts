// The only place that decides how hard a turn reasons: the owner's level, cut to what the turn's house accepts.
import { dirname, join } from 'node:path';
import { attempt, codeOf, messageOf } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { type EffortLevel, levelForHouse } from '../../effort-levels.ts';
import { waits } from '../../waits.ts';
import { createSavedLevel, type LevelListener } from './saved-level.ts';

export interface Effort {
  /**
   * The level for a house ("claude", "anthropic", "codex", "muse", "compat", "grok" or any other) and its model.
   * Costs one status look-up and never throws.
   */
  esfuerzoDe(casa: string, modelo?: string | null): EffortLevel;
  /** Adds a listener. It runs inside whichever `esfuerzoDe` first notices a new level, and is never re-entered. */
  alCambiarEsfuerzo(listener: LevelListener): void;
  /** The owner's level file, which another program writes. With `delPerfil`, whatever the environment says. */
  ficheroEsfuerzoMac3(delPerfil?: boolean): string;
  /**
   * Watches the level's file. Called once, at the start, after `loadCliPaths` has copied the environment. From then on
   * a saved level is noticed without waiting for a turn. The watch does not keep the process alive; the answer ends it.
   */
  watchEffortFile(): Cancel;
}

export function createEffort({ services, profile }: Pick<MainContext, 'services' | 'profile'>): Effort {
  const { fs, clock, env } = services;
  const profileFile = join(profile, 'root', 'data', 'mac3', 'esfuerzo.json');
  const ficheroEsfuerzoMac3 = (delPerfil = false) => (!delPerfil && env.QOR_MAC3_ESFUERZO_FILE) || profileFile;
  const { esfuerzoGuardado, alCambiarEsfuerzo } = createSavedLevel(fs, ficheroEsfuerzoMac3);

  /** Watches the folder and not the file, because each save is a rename. */
  function watchFolder(onChange: () => void) {
    try {
      fs.mkdirSync(dirname(profileFile), { recursive: true, mode: PRIVATE_FOLDER });
      return fs.watch(dirname(profileFile), { persistent: false }, onChange).on('error', () => {});
    } catch (failure) {
      console.error(`[esfuerzo] sin vigilancia del fichero: ${codeOf(failure) ?? messageOf(failure)}`);
      return undefined;
    }
  }

  function watchEffortFile(): Cancel {
    env.QOR_MAC3_ESFUERZO_FILE = profileFile;
    let cancelLook: Cancel | undefined;
    const watcher = watchFolder(() => {
      cancelLook?.();
      cancelLook = clock.after(waits.effortFileQuiet, esfuerzoGuardado);
    });
    return () => {
      cancelLook?.();
      attempt(() => watcher?.close());
    };
  }

  return {
    esfuerzoDe: (casa, modelo) => levelForHouse(esfuerzoGuardado(), casa, modelo ?? ''),
    alCambiarEsfuerzo,
    ficheroEsfuerzoMac3,
    watchEffortFile,
  };
}
