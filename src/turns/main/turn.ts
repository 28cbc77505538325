// What the stages of a turn hand to each other: entry → attempts → router → a road.
import type { RunEffects, RunFailure, RunProgress, RunResult } from '../../agents/records.ts';
import { messageOf } from '../../base/answer.ts';
import { isRecord } from '../../base/json.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { LanguageMandate } from '../language.ts';
import type { TurnRequest } from '../records.ts';

/** A request whose fields have the types that they claim. Every attempt gets it anew, so nobody changes it. */
export interface Turn
  extends Readonly<
    Pick<TurnRequest, 'reqId' | 'cwd' | 'mode' | 'ctx' | 'model' | 'convId' | 'ctxTail' | 'readOnly' | 'isShared'>
  > {
  /** The history. Each message is a record, but any of its fields may be missing. */
  readonly messages: readonly ChatMessage[];
  readonly tasks?: readonly string[];
  readonly modelPinned: boolean;
  /** No account of its model's house can begin it. Only another house may, which the user has asked for, too. */
  readonly isOwnSpent?: true;
  /** Tells the page, under the turn's own request id. Never throws. */
  onProgress(progress: RunProgress): void;
}

/** How one attempt ended, unless it failed. */
export interface TurnOutcome
  extends RunEffects,
    Pick<RunResult, 'model' | 'aborted' | 'skills' | 'inputTokens' | 'codexRan' | 'claudeRan'> {
  /** The reply as it will be shown; empty when stopped or skipped. */
  text: string;
  tokens: number;
  /** Whether Codex really ran. Absent when the road cannot tell. */
  gptRan?: boolean;
  /** The mandated review did not run, even after the pass that ordered it. */
  nnViolation?: true;
  /** The prompt held the vault's values. */
  vaultInjected?: boolean;
  /** Nothing ran, for the reason in `why`. */
  skipped?: true;
  why?: string;
}

/** What a stage throws. The roads set the fields of `RunFailure`; the attempts add these. */
export interface TurnFailure extends RunFailure {
  authRequired?: boolean;
  cuentaSaturada?: boolean;
  cuentaSinSesion?: string | number;
  sesionRenovable?: boolean;
  sesionOtra?: boolean;
  rotada?: boolean;
  sesionSuscripcion?: boolean;
  needsUser?: boolean;
}

export type FailureFlags = Omit<TurnFailure, keyof Error>;

export const turnFailure = (message: string, flags: FailureFlags): TurnFailure =>
  Object.assign(new Error(message), flags);

export const failureOf = (thrown: unknown): TurnFailure =>
  isRecord(thrown) ? (thrown as unknown as TurnFailure) : new Error(messageOf(thrown));

export const hasActed = ({ hadAction, actions }: RunEffects): boolean => hadAction === true || !!actions?.length;

export const stopped = (effects: RunEffects): TurnOutcome => ({ text: '', tokens: 0, aborted: true, ...effects });

export const RETIRED_MODEL = 'Ese modelo ya no existe en la app: elige otro en el selector de modelo.';

/** Built once for each attempt. Each note, from `langNote` to `directive`, is empty or begins with a blank line. */
export interface TurnPrompt {
  /** Where every child of the turn runs. */
  folder: string;
  /** The folder whose instructions apply; empty for none. */
  carpetaDocs: string;
  /** What `instruccionesDelProyecto` gives for it. */
  instructions: string;
  lang: LanguageMandate | undefined;
  /** The messages in which the user has asked for what the turn works on. */
  openTask: readonly ChatMessage[];
  /** The conversation: a window of it, or a summary and its end, and always the whole open task. */
  convo: string;
  langNote: string;
  /** Folder, model and `identityNote`. */
  noteA: string;
  /** The vault, and the manager's memory. */
  noteB: string;
  /** The page's context. */
  noteC: string;
  /** The rules. Nothing ever follows them. */
  tailT: string;
  /** Who a compatible house's model is. */
  identityNote: string;
  /** All that the agent is told behind the conversation: the warning of a mandated review, then the notes. */
  directive: string;
  /** The display name of the turn's model. */
  shownName: string;
  vaultInjected: boolean;
  /** A rule demands a review by the other house. */
  mandatesCross: boolean;
}

/** One way to run a turn. Rejects with a `TurnFailure`. */
export type Road = (turn: Turn) => Promise<TurnOutcome>;

export type CliRoad = (turn: Turn, prompt: TurnPrompt) => Promise<TurnOutcome>;
