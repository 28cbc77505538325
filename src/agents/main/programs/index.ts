// The agents' programs look after themselves: installation on first use, updates, repair.
import { cliPaths, refreshBins } from '../../../accounts/main/cli-paths.ts';
import type { AgentClis } from '../../../accounts/main/ports.ts';
import type { CliHouse } from '../../../accounts/records.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { isRecord, textOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { CliUpdateResult } from '../../records.ts';
import { _barreraCli } from '../barriers.ts';
import type { CodexLauncher } from '../codex/index.ts';
import { createHouseUpdates } from './house-updates.ts';
import { createInUse } from './in-use.ts';
import { createModelWatch } from './new-models.ts';
import { createNpm } from './npm.ts';
import type { ProgramsPorts } from './ports.ts';
import { lanzadorRoto } from './repair.ts';
import { isClaudeWhole } from './runtime/claude-package.ts';
import { createRuntime } from './runtime/index.ts';
import { createStamps } from './stamps.ts';
import { createUpdates } from './updates.ts';
import { createRepairers, createUpkeep, type Upkeep } from './upkeep.ts';
import { createVersions } from './versions.ts';

export type { ProgramsPorts } from './ports.ts';
export type { Upkeep } from './upkeep.ts';

export interface Programs
  extends Pick<AgentClis, 'esperaActualizacion' | 'updatedAt' | 'vigilaIdsNuevos' | 'ensureRuntime' | 'ensureCodex'> {
  actualizaCli(house: string, options?: { force?: boolean; minVersion?: string }): Promise<CliUpdateResult>;
  /** Repairs a half-installed CLI, in whose launcher a Codex run has died. */
  launcher: CodexLauncher;
  upkeep: Upkeep;
  /** Registers `cli:update`. */
  register(): void;
}

/**
 * Builds the parts once and hands the same ones on. The house updates and the scheduler around
 * them share one `tools`, and with it the same stamps, versions and view of what is running.
 */
export function createPrograms(context: MainContext, ports: ProgramsPorts): Programs {
  const { services, registry } = context;
  const npm = createNpm(context, ports);
  const versions = createVersions(services, ports.processes);
  const stamps = createStamps(context);
  const tools = { npm, versions, stamps, inUse: createInUse(context, ports) };
  const updates = createUpdates(services, ports, tools, createHouseUpdates(context, ports, tools));
  const { actualizaCli } = updates;
  const runtime = createRuntime(context, ports, npm);
  const repairers = createRepairers(services, updates, versions);

  // Claude is checked as a package, so a half-installed one counts as missing. For Codex the
  // file's presence is enough here; a broken launcher is the business of `launcher`. Other houses
  // are never reported missing, so nothing is installed for them.
  function isMissing(house: CliHouse): boolean {
    if (house === 'claude') return !isClaudeWhole(services);
    return house === 'codex' && !services.fs.existsSync(cliPaths.CODEX_BIN);
  }

  /** Installs a program that somebody needs now. When it cannot, the start that follows fails, and says what is missing. */
  async function provide(house: CliHouse): Promise<void> {
    // The user may have installed it meanwhile.
    await refreshBins(context);
    // Asked again because the refresh may have found a program at another path. A failed
    // installation is swallowed here, so the caller goes on to the start.
    if (isMissing(house))
      await attemptAsync(() => (house === 'codex' ? runtime.ensureCodex() : runtime.ensureRuntime()));
  }

  return {
    ...runtime,
    actualizaCli,
    // A loop and not a single wait: when one update ends, another may already have taken the
    // barrier.
    async esperaActualizacion(house) {
      // Before the look: an update takes the program away for a moment.
      while (_barreraCli.has(house)) await _barreraCli.get(house);
      // With the program in place this costs only the look; the refresh and the installation are
      // for a missing one.
      if (isMissing(house)) await provide(house);
    },
    // A house without a stamp gives 0, as if it had been updated at the beginning of time.
    updatedAt: (house) => stamps.read(house)?.at ?? 0,
    vigilaIdsNuevos: createModelWatch(context, updates),
    launcher: { lanzadorRoto, asegura: repairers.codex.asegura },
    upkeep: createUpkeep(context, { ...ports, ...updates, ...runtime, versions, repairers }),
    register() {
      registry.handle('cli:update', (request: unknown) => {
        // The request may be the bare name of a house or a record with `provider` and
        // `minVersion`. `'codex'` is treated as `{ provider: 'codex' }`.
        const { provider, minVersion } = isRecord(request) ? request : { provider: request };
        // Only three plain numbers pass: `1.2.3` is handed on, while `1.2` or `1.2.3-beta` becomes
        // an empty string. The update still runs then, without a minimum from the request.
        const isVersion = /^\d+\.\d+\.\d+$/.test(textOf(minVersion));
        return actualizaCli(textOf(provider), { force: true, minVersion: isVersion ? textOf(minVersion) : '' });
      });
    },
  };
}
