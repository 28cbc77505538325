// The steps of one update of each house's CLI. None judges a Claude or Codex update by npm's word alone.
import { join } from 'node:path';
import { cliPaths, refreshBins } from '../../../accounts/main/cli-paths.ts';
import type { CliHouse } from '../../../accounts/records.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { CliUpdateResult } from '../../records.ts';
import { type EarlyBarrier, raiseEarlyBarrier } from '../barriers.ts';
import { keepCopy } from './kept-copy.ts';
import { CLOSED, type Ending, type Npm } from './npm.ts';
import {
  CLAUDE_PACKAGE,
  type CliPackage,
  CODEX_PACKAGE,
  canInstall,
  installArgs,
  limpiaRestosNpm,
  npmPrefixOf,
  ownPrefix,
  packageId,
} from './packages.ts';
import type { ProgramsPorts } from './ports.ts';
import { prepareClaude } from './runtime/claude-package.ts';
import type { Stamps } from './stamps.ts';
import { QUICK_TO_GIVE_UP, type Versions } from './versions.ts';

/** `publicada`: the published Claude version that the update was started for. */
export type HouseUpdates = Record<CliHouse, (aim: { publicada?: string }) => Promise<CliUpdateResult>>;

export interface UpdateTools {
  npm: Pick<Npm, 'conNpm' | 'mantenimiento'>;
  versions: Versions;
  stamps: Stamps;
}

interface NpmUpdate {
  house: 'claude' | 'codex';
  program: string;
  /** The version that it answers with now. */
  before: string;
  npm: string;
  prefix?: string;
  early: EarlyBarrier;
}

const BROKEN = 'el CLI no arranca tras actualizar';

const PACKAGES: Record<NpmUpdate['house'], CliPackage> = { claude: CLAUDE_PACKAGE, codex: CODEX_PACKAGE };

function resultOf({ ok: ran, ...run }: Ending, before: string, after: string): CliUpdateResult {
  const ok = ran && after !== '';
  const result = { ok, before, after, changed: after !== '' && after !== before };
  if (ok) return result;
  if (run.timeout) return { ...result, error: 'tiempo agotado' };
  return { ...result, error: run.error ?? (ran ? BROKEN : `código ${run.code}`) };
}

export function createHouseUpdates(context: MainContext, ports: ProgramsPorts, tools: UpdateTools): HouseUpdates {
  const { fs, clock, platform } = context.services;
  const { npm, stamps } = tools;
  const versionOf = (program: string) => tools.versions.versionCorta(program, ['--version']);

  async function clearLeftovers(house: NpmUpdate['house'], folder: string): Promise<void> {
    const count = await limpiaRestosNpm(fs, folder, PACKAGES[house]);
    if (count) console.log(`[cli] restos de npm quitados antes de actualizar ${PACKAGES[house].name}: ${count}`);
  }

  function updateByNpm(update: NpmUpdate): Promise<Ending> {
    const { house, prefix, early, npm: program } = update;
    const id = packageId(PACKAGES[house]);
    const folder = prefix ?? npmPrefixOf(fs, update.program) ?? program;
    // Turns are running again, and npm would take the CLI from under them.
    const tooLate = { ok: false, error: 'la cola de npm tardó demasiado', cierre: CLOSED };
    return npm.conNpm(folder, async () => {
      if (early.expired) return tooLate;
      const common = { program, folder, env: QUICK_TO_GIVE_UP, killAtCap: false };
      const newest = await tools.versions.newestRelease(program, id);
      if (update.before && update.before === newest.version) return { ok: true, cierre: CLOSED };
      // An install takes the old package away before it downloads the new one: on a slow line the CLI would be gone for
      // minutes. A download that fails or takes too long has touched nothing.
      const download = await npm.mantenimiento({ ...common, args: ['cache', 'add', ...newest.parts] });
      if (!download.ok) return download;
      await clearLeftovers(house, folder);
      const old = await keepCopy(fs, folder, update.program, PACKAGES[house]);
      if (early.expired) {
        await old.drop();
        return tooLate;
      }
      return npm.mantenimiento({
        ...common,
        args: installArgs(prefix, `${id}@latest`),
        barrier: house,
        async complete() {
          // Newer versions of npm run no install script unless the user has allowed it.
          if (house === 'claude' && prefix) prepareClaude(fs, prefix, undefined, platform);
          const isBroken = update.before !== '' && !(await versionOf(update.program));
          await (isBroken ? old.putBack() : old.drop());
          return isBroken ? BROKEN : undefined;
        },
      });
    });
  }

  async function updateClaude(early: EarlyBarrier, publicada?: string): Promise<CliUpdateResult> {
    await ports.choice().esperaEleccionClaude();
    const program = cliPaths.CLAUDE_BIN;
    if (!fs.existsSync(program)) return { ok: false, error: 'Claude no está instalado' };
    stamps.anotaSelloCli('claude', false);
    const isPackage = fs.realpathSync(program).includes('node_modules/@anthropic-ai/claude-code');
    const home = isPackage ? npmPrefixOf(fs, program) : undefined;
    // A copy that only an administrator can change stays as it is, and a newer private one takes its place.
    const prefix = home && (canInstall(fs, home, CLAUDE_PACKAGE) ? home : cliPaths.RUNTIME_DIR);
    // Its own updater changes versions in one step and holds up nobody.
    if (!prefix) early.release();
    const before = await versionOf(program);
    let run: Ending;
    if (prefix) {
      const beside = join(prefix, 'bin/npm');
      const npmProgram = fs.existsSync(beside) ? beside : cliPaths.NPM_BIN;
      run = await updateByNpm({ house: 'claude', program, before, npm: npmProgram, prefix, early });
    } else {
      run = await npm.mantenimiento({ program, args: ['update'], killAtCap: true });
    }
    early.release();
    await ports.choice().eligeClaudeMasNuevo();
    const result = resultOf(run, before, await versionOf(cliPaths.CLAUDE_BIN));
    stamps.anotaSelloCli('claude', result.ok, result.after, publicada);
    return result;
  }

  async function updateCodex(early: EarlyBarrier): Promise<CliUpdateResult> {
    const program = cliPaths.CODEX_BIN;
    const before = await versionOf(program);
    const run = await updateByNpm({
      house: 'codex',
      program,
      before,
      npm: cliPaths.NPM_BIN,
      prefix: ownPrefix(),
      early,
    });
    early.release();
    await refreshBins(context);
    const result = resultOf(run, before, await versionOf(cliPaths.CODEX_BIN));
    stamps.anotaSelloCli('codex', result.ok);
    return result;
  }

  // The barrier goes up in the same step as the call, so that no turn starts in between.
  return {
    claude({ publicada }) {
      const early = raiseEarlyBarrier(clock, 'claude');
      return updateClaude(early, publicada).finally(early.release);
    },
    async codex() {
      if (!fs.existsSync(cliPaths.CODEX_BIN)) return { ok: false, error: 'Codex no está instalado' };
      stamps.anotaSelloCli('codex', false);
      const early = raiseEarlyBarrier(clock, 'codex');
      return updateCodex(early).finally(early.release);
    },
    async grok() {
      stamps.anotaSelloCli('grok', false);
      const { ok, skipped, message, before = '', after = '', changed = false } = await ports.updateGrok();
      if (!ok) return { ok, before, after, changed: false, error: message };
      // Without the vendor's version nothing is known, so the next look comes sooner.
      if (!skipped) stamps.anotaSelloCli('grok', true);
      return { ok, before, after, changed, skipped };
    },
  };
}
