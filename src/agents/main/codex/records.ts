import type { ModelId } from '../../../accounts/records.ts';
import type { RunProgress } from '../../records.ts';

export interface CodexRun {
  prompt: string;
  /** The working folder; without it the data root, else the home folder. A resumed thread keeps its own. */
  dir?: string;
  reqId?: string;
  /** Without it the model of the Codex home's `config.toml` runs. */
  model?: ModelId | null;
  /** Goes ahead of the prompt. */
  sys?: string;
  onProgress?(progress: RunProgress): void;
  resumeThread?: string | null;
  /** A read-only sandbox, and no tools of the owner's Mac. */
  readOnly?: boolean;
}

/** The program that serves the tools of the owner's Mac. */
export interface MacServer {
  command: string;
  args: string[];
}

/** What the event stream of one child told. */
export interface StreamReport {
  threadId: string | null;
  sawCompleted: boolean;
  /** The turn's fresh input plus output; null until it is completed and tells them. */
  usage: number | null;
  inputTokens: number | null;
  hadAction: boolean;
  actions: string[];
  /** Commands that still ran when the turn was completed. */
  notDone?: string[];
  claudeRan: boolean;
  /** The stream's own failures in their order, repeats included. */
  eventosError: string[];
  /** There were too many of them, and some between the first and the last are missing. */
  errorsLost: boolean;
}

/** How one start of the CLI ended. A call may hold two. */
export interface CodexOutcome extends StreamReport {
  /** The answer, trimmed. */
  text: string;
  /** The failure text; empty after a success, a stop and an ending that has `error`. */
  errorBlob: string;
  stderrError: string;
  code: number | null;
  /** A finished sentence: the start failed, or the system ended the run. */
  error?: string;
  externalKill?: boolean;
  safeToReplay?: boolean;
  aborted?: boolean;
}
