// Which board the page starts with: the disk's, or the copy in page storage. The two are never mixed here.
import { docsDistintos } from '../../../base/identity.ts';
import { type Fields, recordOf } from '../../../base/json.ts';
import { cardIds, isPurged, isTombstoned } from '../../document.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { sinTarjetas } from '../../without-cards.ts';
import { contentText } from '../saves/stamp.ts';

export interface DiskBoard {
  gen: number;
  value: StoredBoardDocument;
  hash?: string;
  /** The other copy of the file cannot be read, and may be newer. */
  isUncertain: boolean;
  /** Whether all that this computer has saved is known there. */
  hasOurs?: boolean;
}

export interface CachedBoard {
  value: Fields;
  /** "generation:hash" of the disk's bytes that it was built on. */
  builtOn: string | null;
  /** The disk held this very board, with no edit on top. */
  wasOnDisk: boolean;
  /** The copy came with an export copy just now. */
  isRestored: boolean;
}

export interface Choice {
  winner: 'disk' | 'cache';
  /** What of the cached board goes to Undo. */
  setAside?: Fields;
  /** Why the cached board gave way, where the user should know. */
  notice?: 'restored' | 'foreign';
}

export const revisionOf = ({ rev }: Fields): number => (Number.isSafeInteger(rev) ? (rev as number) : -1);

/** Whether every card of the other board is on this one too, or was deleted from it. */
function accountsFor(board: Fields, other: unknown): boolean {
  const alive = new Set(cardIds(board));
  return cardIds(other).every((id) => alive.has(id) || isTombstoned(board, id) || isPurged(board, id));
}

/** Whether the copy may hold edits that no disk has seen, and hides no card. */
function isAhead(cache: CachedBoard, disk: DiskBoard, isWhole: boolean): boolean {
  const revision = revisionOf(cache.value);
  if (revision < disk.gen) return false;
  if (revision === disk.gen) return isWhole && (disk.isUncertain || cache.builtOn === `${disk.gen}:${disk.hash}`);
  return isWhole || !disk.isUncertain || cardIds(cache.value).length > 0;
}

/**
 * What only the copy may know. When all of it was on the disk once, the disk has mostly just moved on, and undoing must
 * not take that back; but where the store cannot tell, what is newer here may have lost to another computer's save.
 */
function unknownTo({ value: there, hasOurs }: DiskBoard, { value, wasOnDisk }: CachedBoard): Fields | undefined {
  if (wasOnDisk && hasOurs) return undefined;
  const known = new Map(there.boards.flatMap(({ cards }) => Object.entries(recordOf(cards))));
  const isDeleted = (id: string) => isTombstoned(there, id) || isPurged(there, id);
  const writtenAt = (card: unknown) => Number(recordOf(card).updatedAt) || 0;
  const isOld = (id: string, card: unknown) =>
    known.has(id) ? writtenAt(known.get(id)) >= writtenAt(card) : isDeleted(id);
  const rest = wasOnDisk ? sinTarjetas(value, isOld) : value;
  return cardIds(rest).length > 0 ? rest : undefined;
}

export function choose(cache: CachedBoard | null, disk: DiskBoard): Choice {
  if (!cache) return { winner: 'disk' };
  const { value, isRestored } = cache;
  if (docsDistintos(value, disk.value)) return { winner: 'disk', notice: isRestored ? 'restored' : 'foreign' };

  const revision = revisionOf(value);
  const isWhole = accountsFor(value, disk.value);
  const isEmpty = cardIds(value).length === 0;
  if (isEmpty && !isWhole && revision <= disk.gen) return { winner: 'disk' };

  const isSame = contentText(value) === contentText(disk.value);
  const isSettled = isSame && revision === disk.gen;
  if (!isSettled && isAhead(cache, disk, isWhole)) return { winner: 'cache' };
  const isOlder = isSame || revision < disk.gen;
  return {
    winner: 'disk',
    setAside: isSame ? undefined : unknownTo(disk, cache),
    notice: isRestored && isOlder ? 'restored' : undefined,
  };
}
