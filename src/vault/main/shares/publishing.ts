// Sends what the service lacks of a share: entries, or access for a new installation of either party.
import { attempt, messageOf } from '../../../base/answer.ts';
import { toldScope } from '../../shares/places.ts';
import type { VaultKeyWrap } from '../../shares/records.ts';
import type { Asking } from './asking.ts';
import { MAX_WRAPS, vaultBoundWraps, wrapDek } from './envelope.ts';
import type { VaultKeySet } from './keys.ts';
import { sealRevision, TOO_LARGE } from './revision.ts';
import type { TakenShare } from './taking.ts';

/** All wraps, when somebody has none yet. In a full list only the newest installations push out older ones. */
function completeWraps({ dek, revision, listed }: TakenShare, keySet: VaultKeySet): VaultKeyWrap[] | undefined {
  const present = new Set(revision.wraps.map(({ keyId }) => keyId));
  const newest = present.size < MAX_WRAPS ? 0 : -1;
  const keys = [
    { keyId: keySet.keyId, enc: keySet.encPub },
    ...listed.mine.slice(newest),
    ...listed.theirs.slice(newest),
  ];
  const missing = keys.filter(({ keyId }) => !present.has(keyId));
  const added = missing.flatMap(({ keyId, enc }) => attempt(() => wrapDek(dek, enc, keyId)) ?? []);
  return added.length > 0 ? vaultBoundWraps([...revision.wraps, ...added], keySet.keyId) : undefined;
}

/** Answers "too_large" when the service would not take it. */
export async function publish({ ask, keySet }: Asking, share: TakenShare): Promise<typeof TOO_LARGE | undefined> {
  const { record, dek, items, revision, publishes } = share;
  const { shareId } = record;
  const { ver, rev } = revision;
  const wraps = completeWraps(share, keySet);
  if (!wraps && !publishes) return undefined;
  try {
    const next = sealRevision(keySet, dek, { shareId, scope: toldScope(record), items }, ver, rev + 1);
    // Refused when somebody else was faster: then the next pass merges again.
    await ask('/share/vault-put', { shareId, ...next, baseRev: rev, ver, wraps });
  } catch (failure) {
    if (messageOf(failure) !== TOO_LARGE) throw failure;
    return TOO_LARGE;
  }
}
