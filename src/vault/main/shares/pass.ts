// One pass over all shares: everything is asked for, then taken in in one step, then what the service lacks is published.
import { attempt, messageOf } from '../../../base/answer.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { noteFault } from '../../../base/faults.ts';
import { toldScope } from '../../shares/places.ts';
import type { VaultKeyWrap } from '../../shares/records.ts';
import type { ShareAccount } from '../ports.ts';
import { type Asking, type Step, stepsFor } from './asking.ts';
import type { ShareCreation } from './create.ts';
import { MAX_WRAPS, vaultBoundWraps, wrapDek } from './envelope.ts';
import type { VaultKeySet } from './keys.ts';
import { hasKeyFor, type OpenedShare } from './opening.ts';
import { changeShares, isOfAccount, type SharingPorts } from './records.ts';
import { heard, isOver, openRequests, type Requests, Silence } from './requests.ts';
import { sealRevision, TOO_LARGE } from './revision.ts';
import type { ShareFiles } from './state.ts';
import { type TakenShare, takeIn } from './taking.ts';

/** Completes the wraps when somebody has none yet. In a full list only the newest installations push out older ones. */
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

/**
 * Sends what the service lacks of a share: entries, or access for a new installation of either party. Answers "too_large"
 * when the service would not take it.
 */
async function publish(
  files: ShareFiles,
  { ask, keySet }: Asking,
  share: TakenShare,
): Promise<typeof TOO_LARGE | undefined> {
  const { record, dek, items, revision, publishes, listed } = share;
  const { shareId } = record;
  const { ver, rev } = revision;
  const wraps = completeWraps(share, keySet);
  if (!wraps && !publishes) return undefined;
  try {
    const next = sealRevision(keySet, dek, { shareId, scope: toldScope(record), items }, ver, rev + 1);
    // Refused when somebody else was faster: then the next pass merges again.
    const { ok } = await ask('/share/vault-put', { shareId, ...next, baseRev: rev, ver, wraps });
    if (ok && record.awaitingPeer && hasKeyFor(listed.theirs, wraps)) {
      changeShares(files, (shares) => void delete shares.get(shareId)?.awaitingPeer);
    }
  } catch (failure) {
    if (messageOf(failure) !== TOO_LARGE) throw failure;
    return TOO_LARGE;
  }
}

const KEYS_EVERY = 6 * HOUR;
const NO_ROOM =
  'Lo que otros comparten contigo ocupa demasiado, y una parte no se recibe. Deja de compartir lo que no uses.';
/** How long a creation may take. After that it was cut short. */
const CREATION = 5 * MINUTE;

/** `onLoss` is called when a pass has taken a value from the vault, and kept it. */
export function createPasses(ports: SharingPorts, creation: ShareCreation, onLoss: () => void) {
  const { clock, vault, files, keys, service } = ports;
  /** When the keys were last published, by the clock that only goes forward. */
  let _keyPubAt: number | undefined;
  /** The shares that hold more than the service takes. */
  const tooLarge = new Set<string>();
  let problem: string | undefined;
  let _vaultSyncBusy = false;

  /** Does a step whose failure stops nothing else, unless the service is silent. */
  async function alone<T>(step: () => Promise<T>): Promise<T | undefined> {
    try {
      return await step();
    } catch (failure) {
      if (failure instanceof Silence) throw failure;
      noteFault(failure);
      problem ??= messageOf(failure);
      return undefined;
    }
  }

  async function publishKeys(): Promise<void> {
    const now = clock.monotonic();
    if (_keyPubAt !== undefined && now - _keyPubAt <= KEYS_EVERY) return;
    heard(await keys.vaultKeyPublish());
    _keyPubAt = now;
  }

  /** Revokes creations that failed, or that nobody is at work on any more. */
  async function undoUnfinished({ ask }: Requests): Promise<void> {
    for (const [key, record] of files.vaultShares()) {
      const { shareId, orphan, preparing, at = 0 } = record;
      const isCut = orphan || (preparing && Math.abs(clock.now() - at) >= CREATION);
      if (!isCut || creation.isOpening(shareId) || !isOfAccount(record, service.account)) continue;
      // It may have been opened while the service answered about another one.
      if (!files.vaultShares().has(key)) continue;
      if (isOver(await ask('/share/vault-revoke', { shareId }))) {
        changeShares(files, (shares) => void shares.delete(key));
      }
    }
  }

  /** Does the steps. What the service told before it fell silent counts all the same. */
  async function openAll(steps: Step[]): Promise<{ opened: OpenedShare[]; isSilent: boolean }> {
    const opened: OpenedShare[] = [];
    try {
      for (const step of steps) {
        const one = await alone(step);
        if (one) opened.push(one);
      }
    } catch {
      return { opened, isSilent: true };
    }
    return { opened, isSilent: false };
  }

  async function vaultSyncOnce(account: ShareAccount): Promise<void> {
    const requests = openRequests(service);
    // Both also while the vault cannot be read: others must be able to share with this installation.
    await alone(publishKeys);
    await alone(() => undoUnfinished(requests));
    // The view says what is wrong with it.
    if (!attempt(() => vault.loadVault())) return;
    const asking = { ...requests, account, keySet: keys.vaultKeys() };
    const { opened, isSilent } = await openAll(await stepsFor(ports, creation, asking));
    const { taken, hadRoom, hasLost } = takeIn(ports, opened);
    if (hasLost) onLoss();
    if (!hadRoom) problem ??= NO_ROOM;
    if (isSilent) return;
    for (const share of taken) {
      const isTooLarge = (await alone(() => publish(files, asking, share))) === TOO_LARGE;
      tooLarge[isTooLarge ? 'add' : 'delete'](share.record.shareId);
    }
    const { keyId } = asking.keySet;
    const isForgotten = taken.some(({ listed }) => !listed.mine.some((key) => key.keyId === keyId));
    if (isForgotten) _keyPubAt = undefined;
  }

  return {
    /** Does a pass, unless one runs already. Never rejects. */
    async vaultSyncSafe(): Promise<void> {
      if (_vaultSyncBusy || !service.account) return;
      _vaultSyncBusy = true;
      problem = undefined;
      try {
        await vaultSyncOnce(service.account);
      } catch (failure) {
        noteFault(failure);
        if (!(failure instanceof Silence)) problem ??= messageOf(failure);
      } finally {
        _vaultSyncBusy = false;
      }
    },
    isTooLarge: (shareId: string) => tooLarge.has(shareId),
    /** The first thing that failed in the last pass, for the user. A silent service is nothing that he could mend. */
    problem: () => problem,
  };
}
