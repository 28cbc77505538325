import type { CodexHome } from '../../../accounts/main/codex-home/index.ts';
import type { CodexUsage } from '../../../accounts/main/codex-usage/index.ts';
import type { AgentClis } from '../../../accounts/main/ports.ts';
import type { SignIn } from '../../../accounts/main/sign-in/index.ts';
import type { Continuation } from '../continuation/index.ts';
import type { Latency } from '../latency.ts';
import type { Processes } from '../processes/index.ts';
import type { Slots } from '../slots/index.ts';
import type { CodexOutcome, MacServer } from './records.ts';

export interface CodexLauncher {
  /** Whether the run died in the launcher of a half-installed CLI, before the agent began. */
  lanzadorRoto(outcome: CodexOutcome): boolean;
  /** Repairs the installation. `espera`: after a failure, the time from which a repair may run again. */
  asegura(): Promise<{ ok: boolean; espera?: number }>;
}

export interface CodexDriverPorts extends Pick<AgentClis, 'esperaActualizacion'> {
  processes: Pick<Processes, 'spawn' | 'segadoInmediato'>;
  slots: Pick<Slots, 'withSlot'>;
  latency: Pick<Latency, 'marca'>;
  signIn: Pick<SignIn, 'codexRunEnv' | 'codexAuthGen' | 'followCodex' | 'markCodexSignedOut'>;
  codexHome: Pick<CodexHome, 'clampCodexEffort'>;
  codexUsage: Pick<CodexUsage, 'noteCodexLimit' | 'clearCodexLimit'>;
  continuation: Pick<Continuation, 'apuntaHiloTurno'>;
  launcher: CodexLauncher;
  /** The program that serves the tools of the owner's Mac. Nothing on a computer without the Mac connector. */
  macServer(): MacServer | null | undefined;
}
