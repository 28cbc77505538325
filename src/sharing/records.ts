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

/** Which of the owner's words go with a chat, or have gone. */
export interface Along {
  prompt: boolean;
  rules: boolean;
}

/** This side's record of a shared chat, kept in page storage by conversation id. Owner: sharing. */
export interface ChatShareRecord {
  shareId: string;
  /** E-mail addresses, as the service last reported them. Empty until it has, when the share was made elsewhere. */
  members: string[];
  /** Those of them who came later, and of whom the chat does not tell yet. */
  newcomers?: string[];
  /** This side's last publication, or the service's revision after a "stale" refusal. */
  rev: number;
  /** This user created the share. */
  owner: boolean;
  /** The user's own address at the service then. Signed in with another one, this side can neither read nor end it. */
  account?: string;
  /** The last successful read from the service. */
  at?: number;
  /** The titles that the service and this side had then. Where only this side's is another one now, it has to be published. */
  seenTitle?: string;
  ownTitle?: string;
  /** How both sides stood when nothing was left to exchange. No text is read again until one of them moves. */
  settled?: { mine: number; theirs: string };
  /** The service no longer lets this user read it, and he was told. */
  withdrawn?: true;

  // Only on the side that shared the chat.
  /** The workspace folder whose prompt travels. */
  srcFolder?: string | null;
  /**
   * What the user lets go along, with its later changes. Absent where he was not asked: by an earlier version, or on
   * another computer. Then nothing more goes from here, and the others keep what they have.
   */
  goesAlong?: Along;
  /** What of it the service had when it was last read. */
  held?: Along;
  /** The hash of the words last compared with the service's. */
  ctxHash?: string;

  // Only on the side that received it.
  ownerCtx?: OwnerContext | null;
  /** Characters that have come into it, until this user says something there himself. */
  unanswered?: number;
  /** Whether this user lets his agent follow it. Absent until he was asked, and answered. */
  followsOwner?: boolean;
  /** The chat is not stored yet. Cut short, it is taken in once more, under the same id. */
  arriving?: true;
}
