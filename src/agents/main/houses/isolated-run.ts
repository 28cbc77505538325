import type { ModelId } from '../../../accounts/records.ts';
import type { RunProgress, RunResult } from '../../records.ts';

/** One run of a house whose CLI does not take the application's system string. */
export interface IsolatedRun {
  prompt: string;
  cwd: string;
  reqId?: string;
  /** The model's id, with its house's prefix. */
  model: ModelId;
  onProgress(progress: RunProgress): void;
  readOnly: boolean;
}

export interface GrokHouse {
  /** `rules` is appended to the CLI's own system prompt. A failure is a result with `error`. */
  grokRun(run: IsolatedRun & { rules: string }): Promise<RunResult>;
  /** Whether the failure is Grok's own refusal of the session. */
  grokSinSesion(error: string): boolean;
}

export interface MuseHouse {
  /** Installs the CLI first if it is missing. A failure is a result with `error`, also that of the installation. */
  metaRun(run: IsolatedRun): Promise<RunResult>;
}
