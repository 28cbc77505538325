// The fields of a panel that turns owns. The manager and loops write them on their own panels.

import type { ModelId } from '../../accounts/records.ts';
import type { Cancel } from '../../base/clock.ts';
import type { QueuedMessage } from '../records.ts';

export interface TurnState {
  /** The request of the running turn, or of the last one. */
  reqId?: string | null;
  /** A reply is applied only while this is what it was at the start. conversations raises it to drop the reply. */
  _turnGen?: number;
  /** The request has settled and its reply is being applied. Only the turn that holds the token releases it. */
  _finalizing?: boolean;
  _finalizingToken?: { reqId: string } | null;
  /** Fixed at the start, whatever `model` becomes. */
  _turnModel?: ModelId;
  /** In a chat that another user shared: that user's rules, which replace the local ones. */
  _ownerRules?: string[];

  /** When Enter was pressed for the next turn; 0 once a turn took it. */
  _t0?: number;
  _turnStartedAt?: number;
  /** 0 until the request is sent. */
  _sentAt?: number;
  /** The last turn's working time in ms, as the main process measured it. */
  _trabajadoMs?: number;

  /** The next turn is the application's own; set through the `TurnStarter`, consumed by the start. */
  _autoTurn?: boolean;
  /** The running one is. */
  _autoTurnRun?: boolean;
  /** Counted automatic turns in a row; a new message resets it, as does outcome's push of a long task. */
  _autoChain?: number;
  /** The line that says that they were stopped. */
  _notaAuto?: HTMLElement;

  /** The request that a steer aborted, the one after whose finalization it runs, and the one that already ran it. */
  _steerReq?: string | false;
  _steerAfter?: string | false;
  _steerHandled?: string | false;

  /** Also outcome: the stop in memory. Ask `isUserStopped`, which knows the stored ones too. */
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

export interface QueueEntry {
  msg: QueuedMessage;
  /** Its bubble; null until it is drawn, and for a hidden message. */
  el: HTMLElement | null;
  /** It is being saved into the history, and can be neither steered nor dropped. */
  _committing?: boolean;
}

export interface QueueState {
  /** Oldest first. conversations restores it with the chat; cards takes the messages of a stopped card out. */
  queue: QueueEntry[];
  /** conversations: the stored queue was read back, so an empty queue may now erase it. */
  _queueRestored?: boolean;
  /** The token of the commit under way; meanwhile no turn starts and new messages queue. */
  _queueCommitting?: object | null;
  /** Failed commits in a row. */
  _reintentosCola?: number;
  /** The last of the application's deliveries to this panel; the next waits for it. */
  _injectedSendChain?: Promise<unknown> | null;
}

export interface EngineUpdateAttempt {
  model: ModelId;
  at: number;
  /** The update is still running. */
  enCurso: boolean;
  /** The engine's version after it; may be empty. */
  version?: string;
}

/** A `…MsgShown` flag keeps the notice of a wait to one; a `…Retrying` flag tells the next start to keep the count. */
export interface RetryState {
  /** Waiting for the provider's limit to lift, and when it should (0 for no time). Also chat and cards end the wait. */
  _waitingTokens?: boolean;
  _tokenResetAt?: number;
  _tokenMsgShown?: boolean;

  /** Waiting for the connection, and how often since the user last wrote. */
  _connStalled?: boolean;
  _connRetries?: number;
  _connMsgShown?: boolean;

  /** Errors of the provider's API. A set timer counts as a wait: whoever runs or cancels one clears its field. */
  _apiRetries?: number;
  _apiRetryTimer?: Cancel | null;
  _apiRetrying?: boolean;
  _apiMsgShown?: boolean;

  /** Codex runs that ended without output. */
  _codexRetries?: number;
  _codexRetryTimer?: Cancel | null;
  _codexRetrying?: boolean;

  /** Outside cuts since the last good turn, and the resumption that is due. */
  _cortesExternos?: number;
  _corteTimer?: Cancel | null;

  /** What one message of the user may spend: switches of model, a retry of a failing model, one of a hung turn. */
  _modelSwitches?: number;
  _badModelRetried?: boolean;
  _stuckAutoRetried?: boolean;
  /** The engine versions with which this model was already tried again; each message of the user clears it too. */
  _motorProbado?: { model: ModelId; afters: string[] } | null;
  /** Outlasts the user's messages. */
  _cliIntento?: EngineUpdateAttempt;

  /** Accounts given up for their quota during this task. */
  _cuentasProbadas?: number;
  /** Account id to when it was last given up for a lost session. */
  _cuentasSinSesion?: Map<string, number> | null;
  /** The next turn follows such a change of account, and keeps both. */
  _relevoCuenta?: boolean;
}

export interface SupervisionState {
  /** The judge is being asked whether the turn is stuck. */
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
