import type { VaultShareScope } from '../channels.ts';

/** An entry that is shared, or was until it was deleted. */
export interface SharedEntryId {
  /** The entry's id, the same in every installation. */
  id: string;
  project: string;
  name: string;
}

/** An entry as this installation knows it. */
export interface KnownEntry extends SharedEntryId {
  /** Its name in the vault here, where another entry has its own. */
  here?: string;
}

export interface VaultShareItem extends SharedEntryId {
  /** The value; empty for a tombstone. */
  data: string;
  /** The entry's last change, or its deletion; 1 for an entry that never had a date. */
  updatedAt: number;
  deleted: boolean;
}

/** What one revision of a share holds, once it is opened. */
export interface VaultSharePayload {
  /** The share's id; "new" before the service has given one. */
  shareId: string;
  scope: VaultShareScope;
  items: VaultShareItem[];
}

/** A share's data key, sealed for one installation. All but `keyId` is base64. */
export interface VaultKeyWrap {
  keyId: string;
  eph: string;
  iv: string;
  ct: string;
  tag: string;
}

/** An installation's public keys, as the service lists them: DER as base64. */
export interface PublishedVaultKey {
  keyId: string;
  enc: string;
  sigPub?: string;
  sigPubs?: string[];
}

/** This installation's state of one share, in `vault-shares.json`. Which fields it has depends on how far the share is. */
export interface VaultShareRecord {
  shareId?: string;
  label?: string;
  /** What is shared, as this installation may use it; null when it has none that it can trust. */
  scope?: VaultShareScope | null;
  owner?: boolean;
  /** The other party. */
  withEmail?: string;
  /** The account at the service that the share belongs to here. It rests while another one is signed in. */
  account?: string;
  /** The share's data key, as base64. */
  dek?: string;
  /** The payload's version, and the revision last applied or published here. */
  ver?: number;
  rev?: number;
  /** The highest revision ever accepted here: none that is older is applied. */
  maxRev?: number;
  /** When the record was made. */
  at?: number;
  /** Public keys that may sign this share's revisions. */
  signerPubs?: string[];
  /** Every entry that the share has held, as far as this installation knows. */
  lastIds?: KnownEntry[];
  /** Which of them are deleted, and since when, by their ids. What is merely missing was not deleted. */
  deadAt?: Record<string, number>;
  /** Whether the recipient has published no key yet. */
  awaitingPeer?: boolean;
  /** Whether the service is to list the share for both parties again. */
  reindex?: boolean;
  /** Whether its creation is under way. */
  preparing?: boolean;
  /** Whether its creation failed and is still to be revoked. */
  orphan?: boolean;
  /** Whether the recipient has left, and the service has not confirmed it. */
  leaving?: boolean;
  /** Whether it is over, and its project here is still to be deleted. */
  removing?: boolean;
}

/** The records by share id, or by "pending:" and the id while a share is being made or undone. Any text is an id. */
export type VaultShares = Map<string, VaultShareRecord>;
