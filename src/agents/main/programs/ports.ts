import type { Accounts } from '../../../accounts/main/index.ts';
import type { GrokUpdateResult } from '../../records.ts';
import type { ClaudeChoice } from '../claude/index.ts';
import type { Processes } from '../processes/index.ts';

export interface ProgramsPorts {
  processes: Pick<Processes, 'spawn' | 'spawnUntracked' | 'killTree'>;
  /** Both are made after the programs, whose paths they need. */
  signIn(): Pick<Accounts['signIn'], 'claudeSpawnEnv'>;
  choice(): Pick<ClaudeChoice, 'eligeClaudeMasNuevo' | 'esperaEleccionClaude'>;
  updateGrok(): Promise<GrokUpdateResult>;
}
