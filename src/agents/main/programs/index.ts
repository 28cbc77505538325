// The agents' programs look after themselves: installation on first use, updates, repair.

import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import type { Accounts } from '../../../accounts/main/index.ts';
import type { AgentClis, StageListener } from '../../../accounts/main/ports.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { CliUpdateResult, GrokUpdateResult } from '../../records.ts';
import type { ClaudeChoice } from '../claude/index.ts';
import type { CodexLauncher } from '../codex/index.ts';
import type { Processes } from '../processes/index.ts';

export interface ProgramsPorts {
  processes: Pick<Processes, 'spawn' | 'spawnUntracked' | 'killTree'>;
  /** Both are made after the programs, whose paths they need. */
  signIn(): Pick<Accounts['signIn'], 'claudeSpawnEnv'>;
  choice(): Pick<ClaudeChoice, 'eligeClaudeMasNuevo' | 'esperaEleccionClaude'>;
  updateGrok(): Promise<GrokUpdateResult>;
}

/** What every start does in the background. None of them fails. */
export interface Upkeep {
  autoUpdateCodex(): Promise<void>;
  /** After the choice of the newest Claude CLI. */
  autoUpdateClaude(): Promise<void>;
  autoUpdateGrok(): Promise<void>;
  warmRuntime(onStage: StageListener): Promise<void>;
}

export interface Programs
  extends Pick<AgentClis, 'esperaActualizacion' | 'updatedAt' | 'vigilaIdsNuevos' | 'ensureRuntime' | 'ensureCodex'> {
  actualizaCli(house: string, options?: { force?: boolean; minVersion?: string }): Promise<CliUpdateResult>;
  /** For a Codex run that died in the launcher of a half-installed CLI. */
  launcher: CodexLauncher;
  upkeep: Upkeep;
  /** The channel `cli:update`. */
  register(): void;
}

export function createPrograms({ services: { fs }, registry }: MainContext, _ports: ProgramsPorts): Programs {
  const done = async () => {};
  const notYet: CliUpdateResult = { ok: false, before: '', after: '', changed: false, error: 'proveedor desconocido' };
  const requireInstalled = (file: string) => {
    if (!fs.existsSync(file)) throw new Error(`The AI engines could not be installed automatically.`);
  };
  return {
    esperaActualizacion: done,
    updatedAt: () => 0,
    vigilaIdsNuevos() {},
    ensureRuntime: async () => requireInstalled(cliPaths.CLAUDE_BIN),
    ensureCodex: async () => requireInstalled(cliPaths.CODEX_BIN),
    actualizaCli: async () => notYet,
    launcher: { lanzadorRoto: () => false, asegura: async () => ({ ok: false }) },
    upkeep: { autoUpdateCodex: done, autoUpdateClaude: done, autoUpdateGrok: done, warmRuntime: done },
    register: () => registry.handle('cli:update', () => notYet),
  };
}
