/*
 * Types alone: what its creator hands to the code that runs npm, the updaters and tar, which start
 * their children through `processes`.
 */
import type { GrokUpdateResult } from '../../records.ts';
import type { ClaudeChoice } from '../claude/index.ts';
import type { Processes } from '../processes/index.ts';

export interface ProgramsPorts {
  processes: Pick<Processes, 'spawn' | 'spawnUntracked' | 'killTree' | 'liveProcs'>;
  /** Made after the programs, whose paths it needs. */
  choice(): Pick<ClaudeChoice, 'eligeClaudeMasNuevo' | 'esperaEleccionClaude'>;
  updateGrok(): Promise<GrokUpdateResult>;
}
