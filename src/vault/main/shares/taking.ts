// The one step of a pass that reads and writes vault and records: nothing interleaves with it.
import { MiB } from '../../../base/sizes.ts';
import { dropReceived, keepValue } from '../../keeping.ts';
import type { Vault } from '../../records.ts';
import { bury } from '../../shares/changes.ts';
import { giveWay, keepsItsEntries, nameHere, withPlaces } from '../../shares/general.ts';
import { meet } from '../../shares/meeting.ts';
import { vaultApplyItems, vaultInScope } from '../../shares/merge.ts';
import { bringHome, withOwnMirror } from '../../shares/mirror.ts';
import { projectHere, vaultLocalProject, withScope, workingScope } from '../../shares/places.ts';
import type { VaultShareItem, VaultShareRecord, VaultShares } from '../../shares/records.ts';
import type { OpenedShare } from './opening.ts';
import type { SharingPorts } from './records.ts';
import { knownItemsOf, vaultItemsFor } from './revision.ts';

/** The most bytes of the records and what others share. Strangers need only an address, and both files have an end. */
const MOST_RECEIVED = 4 * MiB;
/** The bytes by which a share may always grow: the numbers of its revisions do. */
const ALWAYS_FITS = 8;

export interface TakenShare extends OpenedShare {
  items: VaultShareItem[];
  /** Whether the service lacks something that stands here. */
  publishes: boolean;
}

/** The stored record with what was learned from the service. The rest may have changed while that answered. */
function current(shares: VaultShares, { record }: OpenedShare): VaultShareRecord {
  const stored = shares.get(record.shareId);
  if (!stored) return withOwnMirror(shares, record);
  const { account, dek, signerPubs, awaitingPeer, reindex } = record;
  return { ...stored, account, dek, signerPubs, awaitingPeer, reindex };
}

const sizeOf = (content: object) => Buffer.byteLength(JSON.stringify(content));

/** Tells whether a share has room to grow by so much. What is here already keeps its room, and may always change. */
function roomForOthers(vault: Vault, shares: VaultShares) {
  let room: number | undefined;
  function measure(): number {
    const records = [...shares.values()];
    const shared = [...new Set(records.map(projectHere))].flatMap((project) => [...(vault.get(project) ?? [])]);
    return MOST_RECEIVED - sizeOf([records, shared.filter(([, { received }]) => received)]);
  }
  return (growth: number): boolean => {
    room ??= measure();
    const fits = growth <= Math.max(room, ALWAYS_FITS);
    if (fits) room -= growth;
    return fits;
  };
}

/** The record as this pass works with it. */
function recordFor(entries: Vault, shares: VaultShares, opened: OpenedShare, before: VaultShareRecord) {
  const { payload, signedByUser } = opened;
  const record = withScope(current(shares, opened), payload, signedByUser);
  const { scope } = record;
  if (!scope || !keepsItsEntries(record)) return record;
  const items = payload.items.filter((item) => vaultInScope(scope, item));
  const inMirror = vaultItemsFor(entries, scope, vaultLocalProject(record));
  const knows = keepsItsEntries(before) && before.lastIds !== undefined;
  return withPlaces(record, entries, shares, [...items, ...inMirror], knows);
}

/** Takes in one share. Undefined when there is no room for it, and then nothing has changed. */
function takeOne(
  entries: Vault,
  shares: VaultShares,
  opened: OpenedShare,
  fits: ReturnType<typeof roomForOthers>,
  now: number,
) {
  const { revision, payload, signedByUser } = opened;
  const { shareId } = opened.record;
  const before = shares.get(shareId) ?? {};
  const record = recordFor(entries, shares, opened, before);
  const project = projectHere(record);
  const isByUser = signedByUser && revision.rev === (before.rev ?? 0) + 1;
  const wasHere = projectHere(before) === project;
  let hasLost = false;
  function onLoss(name: string): void {
    const isReceived = entries.get(project)?.get(name)?.received;
    // Its owner may take it back.
    if (isReceived && !record.owner) return;
    // What the user himself has changed on another computer is no news.
    const isNews = !isByUser || !(wasHere || isReceived);
    const isKept = keepValue(entries, project, name, now, isNews ? (record.withEmail ?? '') : undefined);
    if (isKept && isNews) hasLost = true;
  }
  const cameHome = bringHome(entries, shares, record, onLoss);
  const scope = workingScope(record, payload);
  const local = keepsItsEntries(record) ? knownItemsOf(entries, record) : vaultItemsFor(entries, scope, project);
  const { items, publishes, ...met } = meet(record, scope, local, { ...revision, payload });
  const living = items.filter(({ deleted }) => !deleted);
  // What his own computer has let in comes to all of them, and what was taken in before brings nothing more but keys.
  const hasNewKeys = before.signerPubs !== undefined && met.record.signerPubs?.length !== before.signerPubs.length;
  const mayGrow = hasNewKeys || (!(record.owner && signedByUser) && revision.rev !== before.rev);
  if (mayGrow && !fits(sizeOf([met.record, living]) - sizeOf([before, local]))) return undefined;
  const here = new Set(local.map(({ id }) => id));
  const places = new Map(met.record.lastIds?.map((entry) => [entry.id, nameHere(entry)]));
  const placed = items.map((item) => ({ ...item, name: places.get(item.id) ?? item.name }));
  if (keepsItsEntries(record)) {
    // Those with whom a deleted entry was shared do not get what another person stores in its place.
    const isNew = ({ name, deleted }: VaultShareItem) => !deleted && !entries.get(project)?.has(name);
    for (const { name } of placed.filter(isNew)) giveWay(entries, shares, name, true);
  }
  const hasChanged = vaultApplyItems(entries, project, placed, onLoss);
  shares.set(shareId, met.record);
  for (const { name, updatedAt } of placed.filter(({ id, deleted }) => deleted && here.has(id))) {
    // The entry may be shared with others, too.
    bury(shares, project, name, updatedAt);
    if (!record.owner) dropReceived(entries, project, name);
  }
  return {
    taken: { ...opened, record: { ...met.record, shareId }, items, publishes },
    hasChanged: hasChanged || cameHome,
    hasLost,
  };
}

/** Takes in what was opened. Throws when that cannot be stored, and the next pass does it again. */
export function takeIn({ clock, vault, files }: SharingPorts, all: readonly OpenedShare[]) {
  if (all.length === 0) return { taken: [], hadRoom: true, hasLost: false };
  const entries = vault.loadVault();
  const shares = files.vaultShares();
  const ignored = new Set(files.vaultIgnored());
  // Some may have ended while the service answered.
  const live = all.filter(({ record, isNew }) => {
    const stored = shares.get(record.shareId);
    return !ignored.has(record.shareId) && (stored ? !stored.leaving : isNew);
  });
  // Shares without a vault would say that it was lost.
  if (live.some(({ record }) => !shares.has(record.shareId))) vault.saveVault(entries);
  const fits = roomForOthers(entries, shares);
  const results = live.flatMap((opened) => takeOne(entries, shares, opened, fits, clock.now()) ?? []);
  // First, so that no deletion is lost.
  files.saveVaultShares(shares);
  if (results.some(({ hasChanged }) => hasChanged)) vault.saveVault(entries);
  const taken = results.map<TakenShare>((result) => result.taken);
  return { taken, hadRoom: taken.length === live.length, hasLost: results.some(({ hasLost }) => hasLost) };
}
