/** A message as it travels: without attachments and local paths. */
export interface SharedMessage {
  _mid: string;
  role: 'user' | 'assistant';
  content: string;
  text?: string;
  /** 0 when the message has no time. */
  ts: number;
}

/** The owner's project prompt and rules. */
export interface OwnerContext {
  prompt: string;
  rules: string[];
}

/** This side's record of a shared chat, kept in page storage by conversation id. Owner: sharing. */
export interface ChatShareRecord {
  shareId: string;
  /** E-mail addresses, as the service last reported them. */
  members: string[];
  /** This side's last publication, or the service's revision after a "stale" refusal. */
  rev: number;
  /** This side created the share or added people to it. */
  owner: boolean;
  /** The last successful read from the service. */
  at?: number;
  /** A local rename not yet published; meanwhile the other side's title is not taken. */
  pendingTitle?: string;
  titleAt?: number;

  // Only on the side that shared the chat.
  /** The workspace folder whose prompt travels. */
  srcFolder?: string | null;
  /** JSON of the context last published, and of the one being published. */
  ctxHash?: string;
  _ctxHashNow?: string;

  // Only on the side that received it.
  ownerCtx?: OwnerContext | null;
  /** The service has not yet confirmed that the share left the inbox. */
  _ackPending?: true;
}
