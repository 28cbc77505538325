// What a pass asks of the service for each share, and the shares that end or begin with its answer.
import { accountId, NO_LABEL } from '../../shares/places.ts';
import { offersIn, revisionIn, type SealedRevision, type VaultOffer } from '../../shares/received.ts';
import type { PublishedVaultKey, VaultShareRecord } from '../../shares/records.ts';
import type { ShareAccount } from '../ports.ts';
import type { ShareCreation } from './create.ts';
import { forgetShare } from './end.ts';
import type { VaultKeySet } from './keys.ts';
import { isUnfinished, type OpenedShare, openRevision } from './opening.ts';
import { changeShares, hasOldId, isComplete, isOfAccount, pendingKey, type SharingPorts } from './records.ts';
import { isOver, type Requests, Silence } from './requests.ts';

export interface Asking extends Requests {
  account: ShareAccount;
  keySet: VaultKeySet;
}

type KnownShare = VaultShareRecord & { shareId: string };

/** Asks for one share. It answers a revision, checked and opened, or nothing. */
export type Step = () => Promise<OpenedShare | undefined>;

/** Makes a step for each share that this user has or is offered. What has ended goes at once. */
export async function stepsFor(ports: SharingPorts, creation: ShareCreation, asking: Asking): Promise<Step[]> {
  const { clock, files } = ports;
  const { ask, account, keySet } = asking;
  const me = accountId(account.email);

  const isOwn = (ownerUid: string, ownerEmail: string) =>
    (account.uid !== '' && ownerUid === account.uid) || accountId(ownerEmail) === me;

  async function keysIfTold(email?: string): Promise<PublishedVaultKey[]> {
    try {
      return await asking.keysOf(email);
    } catch (failure) {
      if (failure instanceof Silence) throw failure;
      return [];
    }
  }

  async function open(record: KnownShare, sealed: SealedRevision, isNew: boolean) {
    const theirs = record.withEmail ? await keysIfTold(record.withEmail) : [];
    return openRevision(record, isNew, sealed, { mine: await keysIfTold(), theirs }, keySet, clock.now());
  }

  /** Replaces a share from when the service kept ids as they were written. It no longer finds those. */
  async function renew(record: KnownShare): Promise<void> {
    const { shareId, owner, withEmail, scope } = record;
    const canRenew = owner && withEmail && scope;
    if (canRenew && !(await creation.vaultShareCreate(withEmail, scope, record)).ok) return;
    files.vaultIgnore(shareId);
    changeShares(files, (shares) => void shares.delete(shareId));
  }

  async function visit(record: KnownShare): Promise<OpenedShare | undefined> {
    const { shareId, removing, leaving, reindex } = record;
    if (removing || leaving) {
      if (removing || isOver(await ask('/share/vault-leave', { shareId }))) forgetShare(ports, shareId);
      return undefined;
    }
    const isListedAgain = reindex && (await ask('/share/vault-reindex', { shareId })).ok;
    const answer = await ask('/share/vault-get', { shareId });
    if (answer.ok) {
      const reached = { ...record, account: me, reindex: isListedAgain ? undefined : reindex };
      return open(reached, revisionIn(answer), false);
    }
    const { error = '' } = answer;
    if (error.includes('bad_request') && hasOldId(record)) await renew(record);
    // One refusal alone may come from a proxy, or from another account.
    else if (/not_found|http_404/.test(error) && record.account && list.ok && !listed.has(shareId)) {
      forgetShare(ports, shareId);
    }
    return undefined;
  }

  async function accept({ shareId, fromEmail, label }: VaultOffer): Promise<OpenedShare | undefined> {
    const answer = await ask('/share/vault-get', { shareId });
    if (!answer.ok) return undefined;
    const sealed = revisionIn(answer);
    const ownerEmail = sealed.ownerEmail || fromEmail;
    const owner = isOwn(sealed.ownerUid, ownerEmail);
    const record = { shareId, account: me, owner, at: clock.now() };
    if (owner && isUnfinished(sealed, keySet)) {
      changeShares(files, (now) => {
        // Its creation may have gone on meanwhile.
        if (!now.has(shareId) && !now.has(pendingKey(shareId)))
          now.set(pendingKey(shareId), { ...record, preparing: true });
      });
      return undefined;
    }
    const withEmail = owner ? sealed.members.find((member) => accountId(member) !== me) : ownerEmail;
    const name = sealed.label || label || NO_LABEL;
    return open({ ...record, label: name, withEmail, reindex: true }, sealed, true);
  }

  /** Knows a share again whose account has got another address: by this user's part in it. */
  async function recognise(key: string, { shareId, owner = false }: VaultShareRecord): Promise<undefined> {
    const answer = await ask('/share/vault-get', { shareId });
    const { ownerUid, ownerEmail } = revisionIn(answer);
    if (!answer.ok || isOwn(ownerUid, ownerEmail) !== owner) return;
    changeShares(files, (shares) => {
      const record = shares.get(key);
      if (record) shares.set(key, { ...record, account: me });
    });
  }

  for (const { shareId } of offersIn(await ask('/share/vault-gone'))) {
    const record = files.vaultShares().get(shareId);
    if (record && isOfAccount(record, account)) forgetShare(ports, shareId);
  }
  const inbox = await ask('/share/vault-inbox');
  const list = await ask('/share/vault-list');
  const listed = new Map([...offersIn(list), ...offersIn(inbox)].map((offer) => [offer.shareId, offer]));

  const shares = files.vaultShares();
  const known = [...shares].filter(([, record]) => isComplete(record) && isOfAccount(record, account));
  const resting = [...shares].filter(
    ([, record]) =>
      // Without a number, only an owner's address tells whose part it is.
      (account.uid || record.owner) && !isOfAccount(record, account) && listed.has(record.shareId ?? ''),
  );
  const ignored = new Set(files.vaultIgnored());
  const isUnknown = ({ shareId }: VaultOffer) =>
    !shares.has(shareId) && !shares.has(pendingKey(shareId)) && !ignored.has(shareId);
  return [
    ...known.map<Step>(
      ([shareId, record]) =>
        () =>
          visit({ ...record, shareId }),
    ),
    ...resting.map<Step>(
      ([key, record]) =>
        () =>
          recognise(key, record),
    ),
    ...[...listed.values()].filter(isUnknown).map<Step>((offer) => () => accept(offer)),
  ];
}
