// The fields of a panel that turns owns. The manager and loops write them on their own panels.

import type { Cancel } from '../../base/clock.ts';
import type { QueuedMessage } from '../records.ts';
import type { Fresh } from './fresh.ts';

export interface TurnState {
  /** The request of the running turn, or of the last one. */
  reqId?: string | null;
  /** A reply is applied only while this is what it was at the start. conversations raises it to drop the reply. */
  _turnGen?: number;
  /** The request has settled and its reply is being applied. Only the turn that holds the token releases it. */
  _finalizing?: boolean;
  _finalizingToken?: { reqId: string } | null;
  /** The model that the turn began with, whatever `model` becomes. */
  _turnModel?: string;
  /** The rules of the user who shared this chat, which replace the local ones. */
  _ownerRules?: string[];

  /** When Enter was pressed for the next turn; 0 once a turn took it. */
  _t0?: number;
  _turnStartedAt?: number;
  /** When the request was sent; 0 until then. */
  _sentAt?: number;
  /** Set while the turn waits for the user's answer before that, however long he takes. */
  _asksUser?: boolean;
  /** The last turn's working time in ms, as the main process measured it. */
  _trabajadoMs?: number;

  /** The application started the running turn. */
  _autoTurnRun?: boolean;
  /** Counted automatic turns in a row; a new message resets it, as does outcome's push of a long task. */
  _autoChain?: number;

  /** The request that a steer aborted, the one after whose finalization it runs, and the one that already ran it. */
  _steerReq?: string | false;
  _steerAfter?: string | false;
  _steerHandled?: string | false;

  /** The stop in memory. Ask `isUserStopped`, which knows the stored ones too. outcome sets it, too. */
  _userStopped?: 0 | 1;
  /** The last turn was cut before it finished. */
  _stoppedUnfinished?: boolean;
  /** The `_qid` of a recovery copy that is back in the history; conversations clears it once that is on disk. */
  _recoveredCheckpointId?: string | null;

  /** The resume after a restart has run. It and `_resumedFor` hold only for the chat `_resumedConv`. */
  _resumed?: boolean;
  _resumedConv?: string | null;
  /** The chat whose long plan the resume has pushed. */
  _resumedFor?: string | null;
}

export const noTurn = (): Fresh<TurnState, '_turnGen'> => ({
  reqId: null,
  _finalizing: false,
  _finalizingToken: null,
  _turnModel: undefined,
  _ownerRules: undefined,
  _t0: 0,
  _turnStartedAt: 0,
  _sentAt: 0,
  _asksUser: false,
  _trabajadoMs: 0,
  _autoTurnRun: false,
  _autoChain: 0,
  _steerReq: false,
  _steerAfter: false,
  _steerHandled: false,
  _userStopped: 0,
  _stoppedUnfinished: false,
  _recoveredCheckpointId: null,
  _resumed: false,
  _resumedConv: null,
  _resumedFor: null,
});

export interface QueueEntry {
  msg: QueuedMessage;
  /** It is being saved into the history, and can be neither steered nor dropped. */
  _committing?: boolean;
}

export interface QueueState {
  /**
   * What waits, oldest first. conversations restores it with the chat; cards takes out the messages of a stopped card.
   */
  queue: QueueEntry[];
  /** conversations: the stored queue was read back, so an empty queue may now erase it. */
  _queueRestored?: boolean;
  /** The token of the commit under way; meanwhile no turn starts and new messages queue. */
  _queueCommitting?: object | null;
  /** Failed commits in a row, and the next try. */
  _reintentosCola?: number;
  _queueDrainTimer?: Cancel | null;
  /** The last of the application's deliveries to this panel, whatever chat it shows; the next waits for it. */
  _injectedSendChain?: Promise<unknown> | null;
}

export const noQueue = (): Fresh<QueueState, '_injectedSendChain'> => ({
  queue: [],
  _queueRestored: false,
  _queueCommitting: null,
  _reintentosCola: 0,
  _queueDrainTimer: null,
});

export interface EngineUpdateAttempt {
  model: string;
  at: number;
  /** The update is still running. */
  enCurso: boolean;
  /** The engine's version after it; may be empty. */
  version?: string;
}

/**
 * The wait for the provider's limit to lift. chat and cards end it, too. In this group and the next one, a `…MsgShown`
 * flag keeps the notice of a wait to one, a `…Retrying` flag tells the next start to keep the count, and a set timer
 * counts as a wait: whoever runs or cancels one clears its field.
 */
interface TokenWait {
  _waitingTokens?: boolean;
  /** When it should lift; 0 for no time. */
  _tokenResetAt?: number;
  _tokenMsgShown?: boolean;
}

export const noTokenWait = (): Fresh<TokenWait> => ({ _waitingTokens: false, _tokenResetAt: 0, _tokenMsgShown: false });

/** Why a task rests between two tries, in the words of its status line. */
export interface NextTry {
  reason: string;
  /**
   * When the next try comes, by the monotonic clock. Absent for a limit, which has `_tokenResetAt`, and for an update,
   * which takes its time.
   */
  due?: number;
  /** Set when there is no next try until the user has acted. */
  awaitsUser?: true;
}

export interface RetryState extends TokenWait {
  /** Why the chat rests, while it waits by itself. The next turn clears it. */
  _nextTry?: NextTry | null;

  /** The retries after errors of the provider's API. */
  _apiRetries?: number;
  _apiRetryTimer?: Cancel | null;
  _apiRetrying?: boolean;
  _apiMsgShown?: boolean;

  /** Outside cuts since the last good turn, and the resumption that is due. */
  _cortesExternos?: number;
  /** How many of the last of them in a row were requests that the provider refused. */
  _rechazos?: number;
  _corteTimer?: Cancel | null;

  /** Set once the failing model was tried again: each message of the user may spend one such retry. */
  _badModelRetried?: boolean;
  /** The engine versions with which this model was already tried again; each message of the user clears it too. */
  _motorProbado?: { model: string; afters: string[] } | null;
  /** The engine's update after which the turn that failed runs again. It outlasts the user's messages, not the chat. */
  _cliIntento?: EngineUpdateAttempt;

  /** The number of accounts given up for their quota during this task. */
  _cuentasProbadas?: number;
  /** When each account was last given up for a lost session, by its id. */
  _cuentasSinSesion?: Map<string, number> | null;
  /** The next turn follows such a change of account, and keeps both. */
  _relevoCuenta?: boolean;
}

export const noRetries = (): Fresh<RetryState> => ({
  ...noTokenWait(),
  _nextTry: null,
  _apiRetries: 0,
  _apiRetryTimer: null,
  _apiRetrying: false,
  _apiMsgShown: false,
  _cortesExternos: 0,
  _rechazos: 0,
  _corteTimer: null,
  _badModelRetried: false,
  _motorProbado: null,
  _cliIntento: undefined,
  _cuentasProbadas: 0,
  _cuentasSinSesion: null,
  _relevoCuenta: false,
});

export interface SupervisionState {
  /** The judge is being asked whether the turn is stuck; its answer, or a few seconds without one, clears this. */
  _stuckChecking?: boolean;
  /** The live copy of the stored budget; absent until the first judgement. */
  _stuckRestarts?: number;
  _stuckJudged?: number;
  _stuckToldUser?: boolean;
  /** The `_lastActivity` at which the judge last said "stuck"; 0 for never. */
  _stuckPrimero?: number;
  /** The start of the silence after which a spent budget is refilled. */
  _stuckRecarga?: number;
  /** The turn is being aborted in order to run again, without a note. */
  _silentRestart?: boolean;
}

/**
 * These fields with nothing in them. A question under way stays. Without a live copy of the budget, the first judgement
 * takes up the one that is stored with the chat.
 */
export const noSupervision = (): Fresh<SupervisionState, '_stuckChecking'> => ({
  _stuckRestarts: undefined,
  _stuckJudged: undefined,
  _stuckToldUser: undefined,
  _stuckPrimero: 0,
  _stuckRecarga: undefined,
  _silentRestart: false,
});
