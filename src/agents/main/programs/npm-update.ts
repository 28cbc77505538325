// Updates a CLI that came by npm: download, wait for a moment in which no agent runs it, install.
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { raiseBarrier } from '../barriers.ts';
import type { InUse } from './in-use.ts';
import { keepCopy } from './kept-copy.ts';
import { CLOSED, type Ending, type Npm } from './npm.ts';
import {
  CLAUDE_PACKAGE,
  type CliPackage,
  CODEX_PACKAGE,
  installArgs,
  limpiaRestosNpm,
  npmPrefixOf,
  packageFolder,
  packageId,
} from './packages.ts';
import { prepareClaude } from './runtime/claude-package.ts';
import { QUICK_TO_GIVE_UP, type Versions } from './versions.ts';

/** An update in flight. */
export interface Flight {
  /** The published Claude version that it was started for. */
  publicada?: string;
  /** Whether the new version is there, and waits for the agents that run the old one. */
  waitsForAgents?: boolean;
  /** When the first of those who wait for it asked, on the clock that never jumps; -Infinity while nobody has. */
  askedAt: number;
}

export interface NpmUpdate {
  house: 'claude' | 'codex';
  program: string;
  /** The version that it answers with now; empty when it does not answer. */
  before: string;
  npm: string;
  prefix?: string;
}

export interface NpmUpdateTools {
  npm: Pick<Npm, 'conNpm' | 'mantenimiento'>;
  versions: Versions;
  inUse: InUse;
}

export const BROKEN = 'el CLI no arranca tras actualizar';
const NO_ANSWER = 'el servidor de descargas no responde; comprueba tu conexión';

const UNNEEDED: Ending = { ok: true, cierre: CLOSED };
/** An agent has begun since the last look. */
const IN_USE: Ending = { ok: false, cierre: CLOSED };

const PACKAGES: Record<NpmUpdate['house'], CliPackage> = { claude: CLAUDE_PACKAGE, codex: CODEX_PACKAGE };

export function createNpmUpdate(
  { clock, fs, platform }: Services,
  { npm, versions, inUse }: NpmUpdateTools,
): (update: NpmUpdate, flight: Flight) => Promise<Ending> {
  const versionOf = (program: string) => versions.versionCorta(program, ['--version']);

  async function clearLeftovers(own: CliPackage, folder: string): Promise<void> {
    const count = await limpiaRestosNpm(fs, folder, own);
    if (count) console.log(`[cli] restos de npm quitados antes de actualizar ${own.name}: ${count}`);
  }

  async function install(update: NpmUpdate, folder: string, release: string): Promise<Ending> {
    const { house, program, before, prefix } = update;
    await clearLeftovers(PACKAGES[house], folder);
    const old = await keepCopy(fs, folder, program, PACKAGES[house]);
    return npm.mantenimiento({
      program: update.npm,
      // Otherwise it asks the registry again, while turns wait.
      args: installArgs(prefix, '--prefer-offline', release),
      env: QUICK_TO_GIVE_UP,
      folder,
      async complete() {
        // Newer versions of npm run no install script unless the user has allowed it.
        if (house === 'claude' && prefix) prepareClaude(fs, prefix, undefined, platform);
        const isBroken = before !== '' && !(await versionOf(program));
        await (isBroken ? old.putBack() : old.drop());
        return isBroken ? BROKEN : undefined;
      },
    });
  }

  async function installWhenFree(update: NpmUpdate, flight: Flight, release: string): Promise<Ending> {
    const { house, program, before, prefix } = update;
    const folder = prefix ?? npmPrefixOf(fs, program) ?? update.npm;
    const files = packageFolder(folder, PACKAGES[house]);
    /** Whether new turns wait for it too, because somebody has waited long for it. */
    function mayHold(): boolean {
      const waited = clock.monotonic() - flight.askedAt;
      return waited >= waits.updateUnheld && waited < waits.updateAsked;
    }
    async function isFree(isOver: () => boolean): Promise<boolean> {
      // A broken program is taken from nobody, and those who still run it may do so for hours.
      if (!before) return true;
      const isUnused = await inUse.isFree(files, () => true);
      flight.waitsForAgents = !isUnused;
      if (!isUnused) flight.waitsForAgents = !(await inUse.isFree(files, isOver));
      return !flight.waitsForAgents;
    }
    for (;;) {
      // This can take hours, in which npm is free for others.
      await isFree(mayHold);
      const ending = await npm.conNpm(folder, async () => {
        // Up before the last look: no turn starts between that and the installation.
        const barrier = raiseBarrier(house);
        try {
          if (!(await isFree(() => !mayHold()))) return IN_USE;
          // Meanwhile somebody may have updated it by hand, even to a newer version.
          const now = await versionOf(program);
          return now && now !== before ? UNNEEDED : await install(update, folder, release);
        } finally {
          barrier.release();
        }
      });
      if (ending !== IN_USE) return ending;
    }
  }

  async function run(update: NpmUpdate, flight: Flight): Promise<Ending> {
    const { house, before } = update;
    const { version, parts } = await versions.newestRelease(update.npm, packageId(PACKAGES[house]));
    if (before && before === version) return UNNEEDED;
    // An install takes the old package away before it downloads the new one: on a slow line the CLI would be gone for
    // minutes. This touches nothing but npm's cache, and holds up nobody.
    const download = await npm.mantenimiento({
      program: update.npm,
      args: ['cache', 'add', ...parts],
      env: QUICK_TO_GIVE_UP,
      isLong: true,
    });
    if (!download.ok) return version ? download : { error: NO_ANSWER, ...download };
    return installWhenFree(update, flight, parts[0]);
  }

  return async (update, flight) => {
    if (update.before) return run(update, flight);
    // Whatever starts a broken program fails, so turns wait for its repair.
    const barrier = raiseBarrier(update.house);
    const cancelLimit = clock.after(waits.updateRun, barrier.release);
    try {
      return await run(update, flight);
    } finally {
      cancelLimit();
      barrier.release();
    }
  };
}
