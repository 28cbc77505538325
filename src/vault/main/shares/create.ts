// A new share. From its first moment at the service there is a pending record here, so that nobody keeps an access of
// which this computer knows nothing.
import { randomBytes } from 'node:crypto';
import { type Answer, attempt, messageOf } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { createQueue } from '../../../base/queue.ts';
import type { VaultShareCreated, VaultShareScope } from '../../channels.ts';
import { KEPT_PROJECT } from '../../kept.ts';
import { keepsItsEntries, livingNames } from '../../shares/general.ts';
import { sameScope } from '../../shares/merge.ts';
import { accountId } from '../../shares/places.ts';
import { createdIn } from '../../shares/received.ts';
import type {
  PublishedVaultKey,
  VaultKeyWrap,
  VaultShareItem,
  VaultShareRecord,
  VaultShares,
} from '../../shares/records.ts';
import { unwrapDek, vaultBoundWraps, vaultScopeOk, vaultSigPubs, wrapDek } from './envelope.ts';
import type { VaultKeySet } from './keys.ts';
import { changeShares, hasOldId, isComplete, isOfAccount, pendingKey, type SharingPorts } from './records.ts';
import { heard, isOver, openRequests, type Requests, Silence } from './requests.ts';
import { sealRevision, VER, vaultItemsFor } from './revision.ts';

/** What one creation works with. */
interface Creation {
  email: string;
  scope: VaultShareScope;
  /** The entries that were there when the user asked for it. */
  ids: ReadonlySet<string>;
  keySet: VaultKeySet;
  dek: Buffer;
  /** The published keys of both parties. */
  mine: PublishedVaultKey[];
  theirs: PublishedVaultKey[];
  ask: Requests['ask'];
}

type NewShare = VaultShareRecord & { shareId: string };

const labelOf = (scope: VaultShareScope) =>
  scope.kind === 'entry' ? `${scope.project} / ${scope.name}` : scope.project;

/**
 * Whether a share holds an entry of its scope. One of "general" may be from before they were listed: it held whatever has
 * not changed since it was made.
 */
function holds(record: VaultShareRecord, { name, updatedAt }: VaultShareItem): boolean {
  if (!keepsItsEntries(record)) return true;
  return record.lastIds ? livingNames(record).includes(name) : updatedAt <= (record.at ?? 0);
}

/** Wraps the data key, for this installation first, so that no list can put another key in its place. */
function vaultWrapsFor(dek: Buffer, keys: VaultKeySet, listed: PublishedVaultKey[]): VaultKeyWrap[] {
  const all = [{ keyId: keys.keyId, enc: keys.encPub }, ...listed];
  const wraps = vaultBoundWraps(
    all.flatMap(({ keyId, enc }) => attempt(() => wrapDek(dek, enc, keyId)) ?? []),
    keys.keyId,
  );
  if (!unwrapDek(wraps, keys)?.equals(dek)) throw new Error('owner_wrap_failed');
  return wraps;
}

export type ShareCreation = ReturnType<typeof createShares>;

export function createShares(ports: SharingPorts) {
  const { clock, vault, files, keys, service } = ports;
  /** Makes one share after the other, so that the second of two that are the same finds the first. */
  const inTurn = createQueue();
  /** The share that is being opened, however long that takes: the computer may sleep meanwhile. */
  let opening: string | undefined;

  function save(change: (shares: VaultShares) => void): void {
    try {
      changeShares(files, change);
    } catch (failure) {
      throw new Error('no_local_state', { cause: failure });
    }
  }

  function itemsOf({ scope, ids }: Pick<Creation, 'scope' | 'ids'>) {
    const items = vaultItemsFor(vault.loadVault(), scope).filter(({ id }) => ids.has(id));
    if (items.length === 0) throw new Error('empty');
    return items;
  }

  /** The share that is there already. Asked for again, as after an answer that was lost, it gets no second one. */
  function existing(email: string, scope: VaultShareScope, items: VaultShareItem[]): VaultShareCreated | undefined {
    const record = [...files.vaultShares().values()].find(
      (one) =>
        one.owner &&
        isComplete(one) &&
        !hasOldId(one) &&
        isOfAccount(one, service.account) &&
        accountId(one.withEmail ?? '') === accountId(email) &&
        one.scope &&
        sameScope(one.scope, scope) &&
        items.every((item) => holds(one, item)),
    );
    if (!record) return undefined;
    const { shareId = '', withEmail = '', awaitingPeer = false } = record;
    return { shareId, to: withEmail, awaitingPeer };
  }

  /** Has the service delete an unfinished share, now or in a later pass. */
  async function giveUp({ shareId, account }: NewShare, isSilent: boolean): Promise<void> {
    const orphan = { shareId, owner: true, account, orphan: true, at: clock.now() };
    attempt(() => changeShares(files, (shares) => void shares.set(pendingKey(shareId), orphan)));
    if (isSilent || !isOver(await service.shareCall('/share/vault-revoke', { shareId }))) return;
    attempt(() => changeShares(files, (shares) => void shares.delete(pendingKey(shareId))));
  }

  /** Sends the share, sealed for one without an id, so that the recipient cannot open it yet. */
  async function offer(creation: Creation) {
    const { email, scope, keySet, dek, mine, theirs, ask } = creation;
    const answer = await ask('/share/vault-create', {
      email,
      label: labelOf(scope),
      ...sealRevision(keySet, dek, { shareId: 'new', scope, items: itemsOf(creation) }, VER, 1),
      wraps: vaultWrapsFor(dek, keySet, [...mine, ...theirs]),
      ownerKeyId: keySet.keyId,
      createId: randomHex(16),
    });
    const created = createdIn(answer);
    const refusal = answer.error || 'not_indexed';
    if (!created.shareId) throw new Error(refusal);
    return { ...created, refusal };
  }

  /** Gives the recipient access. */
  async function open(creation: Creation, record: NewShare): Promise<void> {
    const { scope, keySet, dek, theirs, ask } = creation;
    const { shareId } = record;
    const items = itemsOf(creation);
    const pending = { ...record, lastIds: items.map(({ id, project, name }) => ({ id, project, name })) };
    save((shares) => void shares.set(pendingKey(shareId), { ...pending, preparing: true, at: clock.now() }));
    const sealed = sealRevision(keySet, dek, { shareId, scope, items }, VER, 2);
    const put = await ask('/share/vault-put', { shareId, ...sealed, baseRev: 1, ver: VER });
    if (!put.ok) throw new Error(put.error || 'server');
    save((shares) => {
      // An entry may have been deleted meanwhile, and another one stored in its place.
      const { deadAt, lastIds = pending.lastIds } = shares.get(pendingKey(shareId)) ?? {};
      const signerPubs = theirs.flatMap(vaultSigPubs);
      shares.delete(pendingKey(shareId));
      shares.set(shareId, {
        ...pending,
        deadAt,
        lastIds,
        at: clock.now(),
        ver: VER,
        rev: 2,
        maxRev: 2,
        signerPubs,
        reindex: true,
      });
    });
  }

  async function create(
    email: string,
    scope: VaultShareScope,
    former: VaultShareRecord = {},
  ): Promise<VaultShareCreated> {
    if (!service.account) throw new Error('not_set_up');
    if (!email || !vaultScopeOk(scope)) throw new Error('bad_request');
    if (scope.project === KEPT_PROJECT) throw new Error('kept');
    const items = vaultItemsFor(vault.loadVault(), scope).filter((item) => holds(former, item));
    const before = existing(email, scope, items);
    if (before) return before;

    const ids = new Set(items.map(({ id }) => id));
    if (ids.size === 0) throw new Error('empty');
    const keySet = keys.vaultKeys();
    heard(await keys.vaultKeyPublish());
    const { ask, keysOf } = openRequests(service);
    const [mine, theirs] = [await keysOf(), await keysOf(email)];
    const creation = { email, scope, ids, keySet, dek: randomBytes(32), mine, theirs, ask };
    const { shareId, to, isListed, refusal } = await offer(creation);
    const record = {
      shareId,
      label: labelOf(scope),
      scope,
      owner: true,
      withEmail: to || email,
      account: accountId(service.account.email),
      dek: creation.dek.toString('base64'),
      awaitingPeer: theirs.length === 0,
    };
    try {
      if (!isListed) throw new Error(refusal);
      opening = shareId;
      await open(creation, record);
    } catch (failure) {
      await giveUp(record, failure instanceof Silence);
      throw failure;
    } finally {
      opening = undefined;
    }
    return { shareId, to: record.withEmail, awaitingPeer: record.awaitingPeer };
  }

  return {
    isOpening: (shareId: string | undefined) => opening !== undefined && shareId === opening,
    /** Shares with somebody. `former` is the share that this one replaces. */
    async vaultShareCreate(
      email: string,
      scope: VaultShareScope,
      former?: VaultShareRecord,
    ): Promise<Answer<VaultShareCreated>> {
      try {
        return { ok: true, ...(await inTurn(() => create(email, scope, former))) };
      } catch (failure) {
        return { ok: false, error: messageOf(failure) };
      }
    },
  };
}
