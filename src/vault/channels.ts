import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';

export interface VaultAddress {
  /** "general" when none is given. */
  project?: string;
  name: string;
}

/** All that the page ever learns of an entry. */
export interface VaultSurfaceEntry {
  project: string;
  name: string;
  /** 0 when the entry has no date. */
  updatedAt: number;
  hasData: boolean;
  incomplete: boolean;
  /** Of a value that was lost: with whom it was shared, until the user has been told. */
  lostWith?: string;
}

/** `locked` tells the user which file opens a vault that no key of this installation does. */
export type VaultUnavailable = Refusal & { locked?: string };

export type VaultShareScope = { kind: 'project'; project: string } | { kind: 'entry'; project: string; name: string };

export interface VaultShareEntry {
  shareId: string;
  label: string;
  owner: boolean;
  /** The other party; empty when there is none. */
  withEmail: string;
  /** Whether the recipient has published no key yet. */
  awaitingPeer: boolean;
  /** The local project to mark as shared: the scope's for the owner, the mirror for a recipient. */
  project: string;
  /** The name of the entry when only one is shared; else empty. */
  entry: string;
  scope: VaultShareScope | null;
  /** Whether it holds more than the service takes. What changes here then does not reach the other party. */
  tooLarge?: boolean;
  /** The entries that it holds, when others of its project are not shared. */
  entries?: string[];
  /** Whether the recipient has left, and the service does not know it yet. */
  leaving?: boolean;
  /** The account that it belongs to, while another one is signed in: it can be neither read nor ended. */
  restsFor?: string;
}

export interface VaultShareCreated {
  shareId: string;
  to: string;
  awaitingPeer: boolean;
}

/** What became of the value that a change has taken from the vault, and who gets the new one. */
export interface VaultChange {
  /** Whether there was another value. */
  hasReplaced?: boolean;
  /** The name under which that is kept, in the project of kept values. */
  keptAs?: string;
  /** The people with whom the entry is shared. */
  sharedWith?: string[];
}

/** "prompt" asks for the password, "unattended" takes the vault's, "auto" takes the vault's when there is one. */
export type PrivilegedMode = 'prompt' | 'unattended' | 'auto';

export interface PrivilegedRequest {
  command: string;
  /** The data root unless told. */
  cwd?: string | null;
  mode?: PrivilegedMode;
  /** The turn that asks for it: `chat:abort` with it stops the command, too. */
  reqId?: string;
}

/**
 * `cancelled`: the user dismissed the password dialog. `unavailable`: this system has no such dialog. `hasBegun`: the
 * command may have done something before it failed.
 */
export type PrivilegedOutcome = Answer<
  { output: string },
  { cancelled?: boolean; unavailable?: boolean; hasBegun?: boolean }
>;

declare module '../bridge/channels.ts' {
  interface Invokes {
    'vault:surface'(): VaultSurfaceEntry[] | VaultUnavailable;
    'vault:set'(request: VaultAddress & { data: string }): Answer<VaultChange>;
    'vault:delete'(request: VaultAddress): Answer<VaultChange>;
    /** The user has read that these kept values were lost. */
    'vault:losses-read'(names: string[]): void;
    'vault:share'(request: { email: string; scope: VaultShareScope }): Answer<VaultShareCreated>;
    'vault:shares'(): VaultShareEntry[] | Refusal;
    'vault:unshare'(request: { shareId: string }): Answer;
    /** `problem` is what the last pass could not do, for the user; "http_401" when the service refuses his account. */
    'vault:sync-now'(): { ok: true; problem?: string };
    'privileged:run'(request: PrivilegedRequest): PrivilegedOutcome;
  }
  interface Events {
    /** Something changed in a share, and took a value of the user's. */
    'vault:lost': undefined;
  }
}
