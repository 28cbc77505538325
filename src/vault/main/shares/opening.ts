// A revision as the service holds it, checked and opened.
import { payloadIn, type SealedRevision } from '../../shares/received.ts';
import type { PublishedVaultKey, VaultKeyWrap, VaultSharePayload, VaultShareRecord } from '../../shares/records.ts';
import { openPayload, unwrapDek, vaultSigPubs, verifyVault, vItemId } from './envelope.ts';
import type { VaultKeySet } from './keys.ts';
import { VER } from './revision.ts';

/** The published keys of both parties, as far as the service tells them. */
export interface ListedKeys {
  mine: PublishedVaultKey[];
  theirs: PublishedVaultKey[];
}

export interface OpenedShare {
  /** The record, with what was learned from the revision. */
  record: VaultShareRecord & { shareId: string };
  /** Whether it is not recorded here yet. */
  isNew: boolean;
  dek: Buffer;
  revision: Pick<SealedRevision, 'ver' | 'rev' | 'wraps'>;
  payload: VaultSharePayload;
  /** Whether an installation of this user signed it. */
  signedByUser: boolean;
  listed: ListedKeys;
}

const pubsOf = (keys: readonly PublishedVaultKey[]) => keys.flatMap(vaultSigPubs);

/** Whether one of a person's installations can open the share. */
export const hasKeyFor = (keys: readonly PublishedVaultKey[], wraps: readonly VaultKeyWrap[] = []): boolean =>
  keys.some(({ keyId }) => wraps.some((wrap) => wrap.keyId === keyId));

/**
 * Opens a revision. Undefined unless one of the parties has signed it, and it was sealed for this share, this revision
 * and this installation. An item whose id is not its name's could write over another entry, and does not get in.
 */
export function openRevision(
  record: OpenedShare['record'],
  isNew: boolean,
  sealed: SealedRevision,
  listed: ListedKeys,
  keys: VaultKeySet,
  now: number,
): OpenedShare | undefined {
  const { shareId, signerPubs = [] } = record;
  const { blob, sig, ver, rev, wraps, signerPub } = sealed;
  const dek = record.dek ? Buffer.from(record.dek, 'base64') : unwrapDek(wraps, keys);
  if (!dek) return undefined;

  const own = [keys.sigEcPub, keys.sigPub];
  const known = [...signerPubs, signerPub, ...pubsOf([...listed.mine, ...listed.theirs])].filter(Boolean);
  const isSignedBy = (pubs: string[]) => verifyVault(sig, pubs, shareId, ver, rev, blob);
  if (!isSignedBy([...known, ...own])) return undefined;

  const payload = payloadIn(openPayload(dek, blob, shareId, ver, rev), now);
  if (!payload) return undefined;
  return {
    record: {
      ...record,
      dek: dek.toString('base64'),
      signerPubs: [...new Set(known)],
      awaitingPeer: hasKeyFor(listed.theirs, wraps) ? undefined : record.awaitingPeer,
    },
    isNew,
    dek,
    revision: { ver, rev, wraps },
    payload: {
      ...payload,
      items: payload.items.filter(({ id, project, name }) => name && id === vItemId(project, name)),
    },
    signedByUser: isSignedBy(listed.mine.length > 0 ? pubsOf(listed.mine) : own),
    listed,
  };
}

/** Whether this installation began the share and, cut short, knows nothing of it. Nobody else can open it yet. */
export function isUnfinished({ blob, sig, rev }: SealedRevision, keys: VaultKeySet): boolean {
  return rev === 1 && verifyVault(sig, [keys.sigEcPub], 'new', VER, rev, blob);
}
