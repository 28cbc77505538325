// What an assistant message records beside its text.

/** One thing that a turn must deliver. Two scopes are the same when owner, card and execution are. */
export interface DeliveryScope {
  /** The task's `_taskExecution`. */
  owner: string;
  /** Both null for a task without cards. */
  cardId: string | null;
  executionId: string | null;
  /** The task owns more than one card. */
  grouped?: boolean;
}

/** What a reply may launch, stored before any of it runs. Never a payload: payloads carry secrets. */
export interface DirectiveIntent {
  requestId: string;
  scopes: DeliveryScope[];
  /** The names of the reply's new directives, in lower case. */
  names: string[];
  /**
   * `hash` is the SHA-256 of a directive's identity. A note without the list matches by name. `outcome` is what it told:
   * with "⚠" why it had no effect, empty for nothing to tell. Without one, it may have had its effect.
   */
  signatures?: { hash: string; kind: string; outcome?: string }[];
  /** The outcomes are written. */
  settled?: boolean;
  /** A delivery into the manager chat could not be confirmed. */
  deliveryUnconfirmed?: boolean;
}

export interface DeliveredCard {
  cardId: string;
  /** The JSON text of the card's [title, content] when the turn began; this and the next three need a frozen card. */
  scope?: string;
  executionId?: string | null;
  agentConvId?: string | null;
  requestId?: string | null;
  /** Absent when the card could not be completed. */
  answer?: string;
}

/** What a reply completes, stored with it before any card moves. */
export interface CompletionDelivery {
  requestId: string;
  /** A conversation id, "__zuv_manager__" or "__zuv_loops__". */
  conversationId: string;
  /** The `_taskExecution` of each task of the turn. */
  owners: string[];
  cards: DeliveredCard[];
}

/** What the turn did. Owner: turns (manager and loops in their own chats), unless a field names another. */
export interface ReplyFields {
  tokens?: number;
  /** The worked time as it is shown, such as "4m". */
  worked?: string;
  skillsUsed?: string[];
  /** What the agent's CLI really did; kept for the honesty checks, never drawn. */
  toolActions?: string[];
  aborted?: boolean;
  /** The turn may have acted, so nothing runs it again by itself. */
  _unsafe?: boolean;
  /** No restart tries its task again: the provider would refuse it once more, or the chat is a copy or an old one. */
  _lasting?: boolean;
  safeToReplay?: boolean;
  /** The last thing that the turn tried was refused to it, so its task may not be done. */
  _refusedLast?: boolean;
  /** The outside cuts in a row before this hidden resumption note. */
  _reintento?: number;
  /** The user is going on after this error. Never stored: a restart must find the error again. */
  _retried?: boolean;
  /** The note of a turn whose deliverable could not be put together. */
  _assemblyFailure?: boolean;
  /** The note of a recovery copy that could not be put back. */
  _checkpointRecoveryFailure?: boolean;
  /** The execution that this reply confirms, in the browser version. */
  _webExecutionId?: string;

  /** outcome: the reply asks the user, and the groups of the waits that it opened. */
  waitingForUser?: boolean;
  _waitGroups?: string[];
  /** outcome: makes this hidden message an execution checkpoint. */
  _directiveIntent?: DirectiveIntent;

  /** loops: whether the turn finished its tasks, and the `_taskExecution` of each. */
  taskComplete?: boolean;
  _taskOwners?: string[];
}

/** The line under a reply. Owner: outcome; cards writes the review lines of parked cards. */
export interface DoneLineFields {
  /** What the reply's directives did. */
  appActions?: string[];
  appSummary?: string;
  /** The line's key: the chat's key, "|" and a part of its own. */
  appRk?: string;
  /** Drawn as a record without a checkbox, because a long plan was open. */
  appSoloRegistro?: boolean;
  /** The text of the running-task line. */
  runTask?: string;
}

/** A delivery unit is a hidden message with one piece of a deliverable that grows over turns. Owner: outcome. */
export interface DeliveryFields {
  /** The piece; makes this message a unit. */
  _deliveryChunk?: string;
  _deliveryScopes?: DeliveryScope[];
  /** The owners of those scopes, each once. */
  _countedDraftOwners?: string[];
  /** True: a part, with a progress report. False: a whole answer. Absent is neither. */
  _deliveryReported?: boolean;
  /** Delivered before a wait on the user; never superseded. */
  _deliveryPause?: boolean;
  /** A later answer replaced it. It stays in the history; only the assembly skips it. */
  _deliverySuperseded?: boolean;
  _supersededAt?: number;
  /** Said again by a turn that made no progress. */
  _reiterada?: boolean;
  /** Set on the message that carries a completing delivery, which need not be a unit. */
  _completionDelivery?: CompletionDelivery;
}

/** What an automatic review that no longer exists has left in stored chats: still honoured, never written. */
export interface RetiredReviewFields {
  /** A status line and a watchdog's bubble; neither is drawn, and only whether they are set counts. */
  _reviewStatus?: unknown;
  _lineaRevisar?: unknown;
  /** What was delivered so far for these scopes or owners was rejected. */
  _reviewRejectedScopes?: DeliveryScope[];
  _reviewRejectedOwners?: string[];
}
