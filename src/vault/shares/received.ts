// What the service for sharing answers is other people's data: one reader for each answer, and nothing else gets in.
import { DAY } from '../../base/durations.ts';
import { type Fields, numberOf, recordOf, recordsOf, textOf } from '../../base/json.ts';
import { beginningOf } from '../../base/prose.ts';
import type { VaultShareScope } from '../channels.ts';
import { dateOf, NO_DATE } from '../document.ts';
import type { PublishedVaultKey, VaultKeyWrap, VaultShareItem, VaultSharePayload } from './records.ts';

/** A share that the service lists for this user. */
export interface VaultOffer {
  shareId: string;
  fromEmail: string;
  label: string;
}

/** A sealed revision with what the service says of its share. */
export interface SealedRevision {
  blob: string;
  sig: string;
  ver: number;
  rev: number;
  wraps: VaultKeyWrap[];
  /** The key with which the service saw it signed. */
  signerPub: string;
  label: string;
  ownerEmail: string;
  ownerUid: string;
  members: string[];
}

const NAME_MAX = 80;
const ADDRESS_MAX = 254;
/** How far ahead a date may lie, which no clock does. The end moves on with the time, so a later one is always left. */
const MILLENNIUM = 365_000 * DAY;

const nameIn = (value: unknown) => beginningOf(textOf(value), NAME_MAX).trim();
const addressIn = (value: unknown) => beginningOf(textOf(value), ADDRESS_MAX);
const textsIn = (list: unknown) => (Array.isArray(list) ? list.map(textOf).filter(Boolean) : []);
const countOf = (value: unknown) => Math.max(0, Math.floor(numberOf(value)));

export const keysIn = ({ keys }: Fields): PublishedVaultKey[] =>
  recordsOf(keys)
    .map(({ keyId, enc, sigPub, sigPubs }) => ({
      keyId: textOf(keyId),
      enc: textOf(enc),
      sigPub: textOf(sigPub),
      sigPubs: textsIn(sigPubs),
    }))
    .filter(({ keyId, enc }) => keyId && enc);

export const offersIn = ({ items }: Fields): VaultOffer[] =>
  recordsOf(items)
    .map(({ shareId, fromEmail, label }) => ({
      shareId: textOf(shareId),
      fromEmail: addressIn(fromEmail),
      label: nameIn(label),
    }))
    .filter(({ shareId }) => shareId);

/** `isListed`: both parties find the share, and the other one has been offered it. */
export const createdIn = ({ shareId, to, ownerIndexed, peerIndexed, peerInbox }: Fields) => ({
  shareId: textOf(shareId),
  to: addressIn(to),
  isListed: Boolean(ownerIndexed && peerIndexed && peerInbox),
});

const wrapIn = ({ keyId, eph, iv, ct, tag }: Fields): VaultKeyWrap => ({
  keyId: textOf(keyId),
  eph: textOf(eph),
  iv: textOf(iv),
  ct: textOf(ct),
  tag: textOf(tag),
});

export const revisionIn = (answer: Fields): SealedRevision => ({
  blob: textOf(answer.blob),
  sig: textOf(answer.sig),
  ver: countOf(answer.ver) || 1,
  rev: countOf(answer.rev) || 1,
  wraps: recordsOf(answer.wraps).map(wrapIn),
  signerPub: textOf(answer.signerPub),
  label: nameIn(answer.label),
  ownerEmail: addressIn(answer.ownerEmail),
  ownerUid: String(answer.ownerUid ?? ''),
  members: textsIn(answer.members).map(addressIn),
});

function scopeIn(value: unknown): VaultShareScope | undefined {
  const { kind, ...rest } = recordOf(value);
  const [project, name] = [textOf(rest.project), textOf(rest.name)];
  if (kind === 'project' && project) return { kind, project };
  return kind === 'entry' && project && name ? { kind, project, name } : undefined;
}

function itemIn({ id, project, name, data, updatedAt, deleted }: Fields, now: number): VaultShareItem {
  const item = { id: textOf(id), project: textOf(project), name: textOf(name), deleted: deleted === true };
  const date = dateOf({ data: '', updatedAt: numberOf(updatedAt) });
  return {
    ...item,
    data: item.deleted ? '' : textOf(data),
    updatedAt: date > now + MILLENNIUM ? NO_DATE : date,
  };
}

/** What a revision held. Undefined when it names no scope. */
export function payloadIn(opened: unknown, now: number): VaultSharePayload | undefined {
  const { shareId, items, ...payload } = recordOf(opened);
  const scope = scopeIn(payload.scope);
  return scope && { shareId: textOf(shareId), scope, items: recordsOf(items).map((item) => itemIn(item, now)) };
}
