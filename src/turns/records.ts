// What crosses the bridge for one turn.
import type { ModelId } from '../accounts/records.ts';
import type { RunProgress } from '../agents/records.ts';
import type { Refusal } from '../base/answer.ts';
import type { ChatMessage, HistoryChanges } from '../conversations/records.ts';

/** Written on the page, by `turns` for a chat and by `loops` for a pass. The main process copes with any gap. */
export interface TurnRequest {
  /** The history, oldest first. A board card on the last message of the user makes the turn background work. */
  messages?: ChatMessage[];
  /** What the stored chat `convId` lacks of the messages, in place of them. */
  changes?: HistoryChanges;
  /** Random base-36 text; a further pass of the same turn adds "_" and a suffix. Without it nothing is registered. */
  reqId?: string;
  /** The absolute working folder; absent for the manager and the loop agent. */
  cwd?: string;
  mode?: 'manager';
  /** The page's context: skills, sibling agents, the application's system text. */
  ctx?: string;
  /** The model, which also decides whose credential is leased. */
  model?: ModelId;
  /** A conversation id, "panel:…" for a panel without one, "loop:…", "__zuv_loops__" or "__zuv_manager__". */
  convId?: string;
  /** The `_taskExecution` of each task that the turn works on. Their words reach its agent whole. */
  tasks?: string[];
  /**
   * Whether others read the chat: its agent then gets no more of the vault than the user names. Without it, the messages
   * of others tell.
   */
  isShared?: boolean;
  /** The rules, always placed last in the prompt. */
  ctxTail?: string;
  /** A review pass, which must not write; a "soft" one would rather not. */
  readOnly?: boolean | 'soft';
  /** When Enter was pressed, in milliseconds since the epoch. */
  t0?: number;
  /** Ignored: the owner's level holds. */
  effort?: string;
  /** The agent or card has a model of its own, so the turn never becomes one of two models. */
  modelPinned?: boolean;
}

/** Written by `agents` and `turns`. The page drops an event whose request no live chat owns. */
export interface ProgressEvent extends RunProgress {
  /** Set by `turns`: always the id that the page sent, also for a sub-turn. */
  reqId: string;
}

/** Added to the answer on its way out. */
export interface TurnAnswerMarks {
  /** Set by `agents`, on the local platform: the text is a note that work goes on, not a conclusion. */
  interino?: true;
  /** Set by `web`: the turn may have acted, and stays in the ledger until the page confirms this id. */
  webExecutionId?: string;
  /** Set by `outcome`, on the page: the reply's wait on the user has parked its cards. */
  _parkedWait?: true;
}

/** A turn that ran, to its end or to a stop. Written by `turns`. */
export interface RanTurn extends TurnAnswerMarks {
  ok: true;
  /**
   * How long it has worked, from the first slot on and without the time the computer slept; 0 when it never got that
   * far.
   */
  trabajadoMs: number;
  /** The reply, with open directive lines closed and without the context signature. */
  text: string;
  tokens: number;
  /** The model that really ran, when the driver names it. */
  model?: ModelId;
  aborted?: boolean;
  /** Null unless the turn was stopped and the reason is still known. */
  abortReason: string | null;
  actions: string[];
  /** What was refused to the agent, or still ran when it ended. */
  notDone?: string[];
  /** The last thing that it tried was refused, so its task may not be done. */
  refusedLast?: boolean;
  /**
   * The hashes of the directives that its tools have told the agent since the user's last word, in earlier turns too.
   * Its reply gives no directive that is one of them.
   */
  quoted?: string[];
  skills?: string[];
  /** Whether Codex really ran. Absent means unknown and is never turned into false. */
  gptRan?: boolean;
  /** The mandated review by another model did not run. */
  nnViolation?: boolean;
  /** False when the turn may have acted. Never true. */
  safeToReplay?: false;
  /** The name of the direct tools' project folder; null when none was chosen. */
  folder?: string | null;
}

/** What the page needs to decide how a failed turn goes on. Written by `turns`. */
export interface TurnFailureFlags {
  /** The house has no usable session, and trying again cannot help. */
  authRequired: boolean;
  /** The account was set aside, out of quota or without a session, and the work can go on in a new turn. */
  cuentaSaturada: boolean;
  /** The id of the account that lost its session; "?" when unknown, empty when none did. */
  cuentaSinSesion: string;
  /** The session was renewed or rotated: go on from where the work stopped. Excludes `authRequired`. */
  sesionRenovable: boolean;
  /** Claude: the work goes on with another account. */
  sesionOtra: boolean;
  /** The credential was rotated on schedule. */
  rotada: boolean;
  /** `error` tells how a leased session was lost, and is shown by itself. */
  sesionSuscripcion: boolean;
  /** `error` asks the user for something without which any new try fails too: never to be taken for a cut. */
  needsUser: boolean;
  /** The agent's process was killed from outside. */
  externalKill: boolean;
  /** The provider would refuse the same again, by its codes. The chat's next message may fare better. */
  lasting?: boolean;
  /** Nobody was reached: there is no connection. */
  offline?: boolean;
  /** The driver's hint that the failure is a passing one. */
  retryable?: boolean;
  /** True only when repeating the turn can duplicate nothing; absent when unknown. */
  safeToReplay?: boolean;
  /** What the turn had already done. */
  actions?: string[];
}

/** `error` is masked and at most 500 characters long. A turn that was refused before it began has no flags. */
export interface FailedTurn extends Refusal, Partial<TurnFailureFlags>, TurnAnswerMarks {}

export type TurnAnswer = RanTurn | FailedTurn;

/** A turn whose end no page has stored yet: the page that began it is gone, or the application ended while it ran. */
export interface LeftTurn {
  reqId: string;
  /** The chat, as the turn's request named it. */
  convId: string;
  /** "ended": its answer is kept. "cut": it has none, because the application ended first. */
  state: 'running' | 'ended' | 'cut';
  startedAt: number;
  /** The time of the user's newest message that its agent has. Unknown of one that was cut: it is asked anew. */
  askedAt?: number;
  model?: ModelId;
  /** What it had told of itself, so that the chat shows it again at once. */
  progress?: RunProgress;
  /** What it is known to have done. The last entry says when there may be more. */
  actions: string[];
}

/** A command of the direct tools that waits for the user's approval. Written by `turns`. */
export interface RunQuestion {
  /** Completes the name of the channel that takes the decision. */
  id: string;
  command: string;
  cwd?: string;
}

/** Only "once" and "session" let the command run. */
export type RunDecision = 'deny' | 'once' | 'session';

export const DEFAULT_SUBTASK_MODEL: ModelId = 'claude-haiku-4-5';

/** The small jobs given to a cheap model. Written by `settings`, and laid over what the main process holds. */
export interface SubtaskConfig {
  /** Anything but a Claude id means the default model. */
  model?: ModelId;
  /** Which jobs are on, by their ids. */
  tasks?: Record<string, boolean>;
}

/** What the model has said. Not `ok` without a sign-in, a free slot or any output. */
export type SubtaskAnswer = { ok: true; text: string } | { ok: false; text?: string; error?: string };
