// What the agent CLIs leave behind: runs, their timing, updates. `agents` writes all of it.
import type { ModelId } from '../accounts/records.ts';

/** What a run did to the world. Absent means unknown and is never read as false. */
export interface RunEffects {
  /**
   * Short texts of the real actions, in order; for Claude also of the reading ones. Kept on a stop and a failure. What
   * such an end has cut has the mark of `asUnfinished`.
   */
  actions?: string[];
  /** What was refused, or still ran when the agent ended, in short texts. None of it stands in `actions`. */
  notDone?: string[];
  /** The last thing that the agent tried was refused, so it may have left its task there. */
  refusedLast?: boolean;
  /** An action with side effects may have started. A Claude success leaves it out: there `actions` tells. */
  hadAction?: boolean;
  /** Running it all again can duplicate nothing. Never true for a run that may have acted. */
  safeToReplay?: boolean;
}

export interface RunFailureDetails {
  /** The system ended the CLI before it answered. Safe to replay only for a read-only pass. */
  externalKill?: boolean;
  /** By its codes, the provider refuses this very request or what the account may do, and would refuse it again. */
  lasting?: boolean;
  /** It has reached no server, by its codes if it has any: there is no connection. */
  offline?: boolean;

  /** Claude: the failing result's own text, and its status or 0. */
  providerDiagnostic?: string;
  providerStatus?: number;
  /** Claude: continuing the chat's last session was refused before the launch; send the whole prompt instead. */
  cruceAnulado?: boolean;
  /** Claude: session, skills, use of `codex` and models so far, to resume the run on another credential. */
  claudeSesion?: string;
  claudeSkills?: string[];
  claudeCodexRan?: boolean;
  claudeImplicados?: string[];

  /** Codex: the provider's failure reads as a passing one. */
  retryable?: boolean;
  /** Codex: the session is lost; with `sesionFuerte` the signal for that is a strong one. */
  authError?: boolean;
  sesionFuerte?: boolean;

  /** Muse: it refused the session before any event. */
  sinSesion?: boolean;
}

/** The one ending of one run of a CLI. A turn may hold several runs, each under its own request id. */
export interface RunResult extends RunEffects, RunFailureDetails {
  /** The final answer, trimmed; empty after a stop. */
  text?: string;
  /** The usage to show; 0 after a stop. */
  tokens?: number;
  /** Claude, Codex: null when the last usage record had no number. */
  inputTokens?: number | null;
  /** The turn's stop ended the run, or its wait for a slot. */
  aborted?: boolean;
  /** The sentence for the user, present exactly when the run failed. Claude throws a `RunFailure` instead. */
  error?: string;

  /** Claude: a tool call ran the `codex` CLI. */
  codexRan?: boolean;
  /** Claude: the skills really used. */
  skills?: string[];
  /** Claude: the session id last seen. */
  sesion?: string;
  /** Claude: the context size of the last message, in tokens. */
  ctxFinal?: number;
  /** Claude: the account of the credential it was launched with; 0 without one. */
  cuentaClaude?: number;
  /** Claude: whether the process exited cleanly. Settles later than the record, which does not wait for the exit. */
  cerrado?: Promise<boolean>;

  /** Codex: a command ran the `claude` CLI. */
  claudeRan?: boolean;
  threadId?: string | null;
  /** Codex: exit code 0, a completed turn and a text. Only a clean run's thread may be resumed. */
  clean?: boolean;

  /** Muse: the model that its stream named. */
  model?: ModelId;
}

/** A failed run as an exception, with the sentence for the user as its message. */
export interface RunFailure extends Error, RunEffects, RunFailureDetails {
  /** Set by `turns`, from a Codex result's `authError`. */
  sesionCaida?: boolean;
}

/** One step of a run, as its driver reports it. */
export interface RunProgress {
  /** Output tokens so far; 0 while nothing is counted. */
  tokens: number;
  /** A short status, such as "Thinking…". */
  label?: string;
  /** What the agent is doing now. */
  summary?: string;
  /** What it goes on doing beside that. */
  beside?: string[];
  /** Why the run has not begun, as the user reads it; empty once it goes on. */
  waits?: string;
  /** Display names of the models really used so far; empty when none did any work. */
  models?: string[];
  /**
   * The hashes of further directives that the agent has read. `OWN` marks those that it wrote first, and `GIVEN` those
   * that it had before it wrote anything. `turns` keeps them, and the page hears nothing.
   */
  quoted?: string[];
}

/** The phases of a turn's path, in order. The page stamps T7 to `T9_fin`; the last one stands beside the path. */
export type LatencyPhase =
  | 'T0_enter'
  | 'T1_backend'
  | 'T2_ctx_ini'
  | 'T3_ctx_fin'
  | 'T4_proveedor'
  | 'T5_enviado'
  | 'T6_primera_salida'
  | 'T7_primer_token'
  | 'T8_pintado'
  | 'T9_fin'
  | 'T9_backend_fin';

/** What the marks of one turn carried, merged. */
export interface LatencyData {
  /** From `turns`: the time of the Enter, the model, the number of messages, the tokens of the answer. */
  t0?: number;
  modelo?: ModelId;
  mensajes?: number;
  tokens?: number;
  /** From the slot queue: the CLI's process id, 0 when unknown. */
  pid?: number;
}

/** Times are milliseconds with one decimal; null when a mark is missing. */
export interface LatencySummary {
  reqId: string;
  /** When the turn was first marked, since the epoch. */
  at: number;
  datos: LatencyData;
  /** The times between neighbouring marks, in the order they happened. */
  tramos: Partial<Record<`${LatencyPhase}→${LatencyPhase}`, number>>;
  /** What the application spends before the provider is asked. */
  app_overhead_ms: number | null;
  /** Time to the first token. */
  ttft_ms: number | null;
  total_ms: number | null;
}

export interface Percentiles {
  /** How many turns had the value. */
  n: number;
  p50: number;
  p95: number;
  min: number;
  max: number;
}

export interface LatencyReport {
  /** Newest first. */
  turnos: LatencySummary[];
  /** The percentiles of `app_overhead_ms` and `ttft_ms`, over all the turns kept; null when none has the value. */
  overhead: Percentiles | null;
  ttft: Percentiles | null;
}

export interface CliVersions {
  /** Empty when unknown or when the CLI did not answer; absent when it was not asked. */
  before?: string;
  after?: string;
  /** `after` is known and differs from `before`. */
  changed?: boolean;
}

export interface CliUpdateResult extends CliVersions {
  /** The CLI is updated, or did not need it. */
  ok: boolean;
  /** Nothing was run. */
  skipped?: boolean;
  /** Skipped because an update succeeded less than ten minutes ago. */
  reciente?: boolean;
  error?: string;
}

export interface GrokUpdateResult extends CliVersions {
  ok: boolean;
  /** What happened, also when it failed. */
  message: string;
  /** The vendor's stable version could not be read. */
  skipped?: true;
}

/** Where the user confirms a Grok sign-in, and the code to enter there. */
export interface GrokDeviceAuth {
  url: string;
  code: string;
}
