// What a caller tells the Claude driver, and what the driver needs of the rest of the application.
import type { Wording } from '../../../accounts/failures/wording.ts';
import type { Effort } from '../../../accounts/main/effort/index.ts';
import type { Leases } from '../../../accounts/main/service/index.ts';
import type { SignIn } from '../../../accounts/main/sign-in/index.ts';
import type { Usage } from '../../../accounts/main/usage/index.ts';
import type { CliHouse, ModelId } from '../../../accounts/records.ts';
import type { MuseNames } from '../../model-names.ts';
import type { RunProgress } from '../../records.ts';
import type { Background } from '../background/index.ts';
import type { Continuation, Cruce } from '../continuation/index.ts';
import type { Latency } from '../latency.ts';
import type { Processes } from '../processes/index.ts';
import type { Slots } from '../slots/index.ts';
import type { ClaudeChoice } from './choice.ts';
import type { CompatHouses } from './compat-houses.ts';

export interface ClaudeRun {
  prompt: string;
  model: ModelId;
  /** The turn's folder. */
  cwd?: string;
  /** The request's id. Without one the run cannot be stopped by its turn. */
  reqId?: string;
  /** "manager" for the manager agent. */
  mode?: string;
  /** Hears of each step, but never after the run has settled. Its failures are ignored. */
  onProgress?(progress: RunProgress): void;
  /** Heads the list of the models involved; "Claude" when absent. */
  shownName?: string;
  /** The turn's language mandate. */
  langOv?: string;
  /** "read" leaves only the reading tools, true leaves none. */
  noTools?: 'read' | boolean;
  /** Beside `noTools`: takes the tools of the user's MCP servers, too. */
  noMcp?: boolean;
  /** The folder whose project instructions apply. */
  carpetaDocs?: string;
  /** The chat's previous session, to go on in. `prompt` then holds only what that session has not seen. */
  cruce?: Pick<Cruce, 'sid' | 'cuenta' | 'at'> | null;
}

export interface ClaudeSetting {
  folder: string;
  /** The text that is appended to the CLI's own system prompt. */
  system: string;
  /** What follows it when the CLI does without its folder's settings, and so passes over instructions there. */
  unread?: string;
}

export interface ClaudePorts {
  processes: Pick<Processes, 'spawn' | 'killTree' | 'segadoInmediato'>;
  slots: Pick<Slots, 'withSlot' | 'sueltaHuecoCli' | 'liveCount' | 'countChild' | 'whenCliIsQuiet'>;
  latency: Pick<Latency, 'marca'>;
  choice: Pick<ClaudeChoice, 'esperaEleccionClaude' | 'versionDeClaude'>;
  continuation: Pick<Continuation, 'resumeEntry' | 'apuntaSesionTurno'>;
  signIn: Pick<SignIn, 'claudePayer' | 'claudeRunEnv' | 'followClaude'>;
  effort: Pick<Effort, 'esfuerzoDe'>;
  usage: Pick<Usage, 'noteRateLimit'>;
  wording: Pick<Wording, 'friendlyCliError'>;
  /** Renews a compatible house's key while its child lives. */
  leases: Pick<Leases, 'acquireSubscriptionProviderLock' | 'subscriptionsCredential'>;
  compat: CompatHouses;
  /** Waits for a CLI that answers while its background work goes on. Only on the local platform. */
  background?: Pick<Background, 'follow'>;
  museNombre: MuseNames;
  /** Waits while the house's program is rewritten by an update, and installs a missing one. */
  esperaActualizacion(house: CliHouse): Promise<void>;
  /** Where the run works, and what it is told. Asked at the launch. */
  turnSetting(run: ClaudeRun): ClaudeSetting;
}
