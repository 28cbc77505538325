// What the houses need of the rest of the application.
import type { Models } from '../../../accounts/main/models/index.ts';
import type { SignIn } from '../../../accounts/main/sign-in/index.ts';
import type { ModelId } from '../../../accounts/records.ts';
import type { ClaudeDriver, CompatHouses } from '../../../agents/main/claude/index.ts';
import type { CodexDriver } from '../../../agents/main/codex/index.ts';
import type { Continuation } from '../../../agents/main/continuation/index.ts';
import type { RunProgress, RunResult } from '../../../agents/records.ts';
import type { InstructionTexts } from '../../instructions/index.ts';
import type { Setting } from '../setting.ts';

/** One run of a house whose CLI does not take the application's system string. */
export interface IsolatedRun {
  prompt: string;
  cwd: string;
  reqId?: string;
  /** With its house's prefix. */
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
  /** A failure is a result with `error`, also that of a CLI that is still missing. */
  metaRun(run: IsolatedRun): Promise<RunResult>;
  metaInstalled(): boolean;
  /** Installs the CLI, or rejects. */
  ensureMeta(): Promise<unknown>;
}

export interface HousesPorts extends Pick<ClaudeDriver, 'claudePrompt'>, CodexDriver {
  setting: Pick<Setting, 'systemText' | 'systemString'>;
  texts(): Pick<InstructionTexts, 'ZUV_TCC' | 'ZUV_PRINCIPLES' | 'ZUV_IDENTITY'>;
  continuation: Pick<
    Continuation,
    | 'cruceClaude'
    | 'apuntaCruce'
    | 'resumeEntry'
    | 'latestCodexMtime'
    | 'codexThreads'
    | 'noteCodexTurn'
    | 'hiloTrasReinicioCodex'
  >;
  signIn: Pick<SignIn, 'codexAuthGen'>;
  models: Pick<Models, 'codexConfigModelId'>;
  compat: Pick<CompatHouses, 'casaCompat'>;
  grok: GrokHouse;
  muse: MuseHouse;
}
