// Cleans the chats before every write: an older copy of one must not bring a purged card's snapshot back to the disk.
import { attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ChatEdit, PurgeFilter } from '../../../conversations/main/ports.ts';
import { purgaInstantaneas } from '../../purge/walk.ts';
import { keptCards, proximoVencimientoFuturo } from '../../trash.ts';
import { waits } from '../../waits.ts';
import type { BoardFolder } from '../folder.ts';

interface Scope {
  ids: Set<string>;
  kept: Set<string>;
}

const hasAll = (set: Set<string>, members: Set<string>) => [...members].every((id) => set.has(id));

/**
 * Whether a clean chat stays clean. Only a card that is newly purged, or one that no longer keeps its task's snapshot,
 * can dirty it.
 */
const emptiesNoMore = (next: Scope, before: Scope) => hasAll(before.ids, next.ids) && hasAll(next.kept, before.kept);

export function createPurgeFilter(context: MainContext, folder: BoardFolder): PurgeFilter {
  let lookedAt = -Infinity;
  let failedAt = -Infinity;
  let scope: Scope = { ids: new Set(), kept: new Set() };
  /** What `scope` was worked out from, and the times for which it holds. */
  let basis: { board: unknown; purged: number; from: number; until: number } | undefined;
  let edit: ChatEdit | undefined;

  /** Looks whether the board has changed; with nothing purged and its files untouched, only now and then. */
  async function lookAtBoard(): Promise<void> {
    const now = context.services.clock.monotonic();
    if (folder.known && folder.purged.size === 0) {
      if (!folder.filesTouched && now - lookedAt < waits.filterLook) return;
      folder.filesTouched = false;
      lookedAt = now;
    }
    if (!folder.isThere()) return;
    const mayLoad = now - failedAt > waits.filterLook;
    const { ok } = await folder.readBoard(mayLoad);
    if (!ok && mayLoad) failedAt = now;
  }

  function follow(board: unknown, now: number): void {
    const { purged } = folder;
    if (basis && basis.board === board && basis.purged === purged.size && now >= basis.from && now < basis.until)
      return;
    basis = { board, purged: purged.size, from: now, until: now + (proximoVencimientoFuturo(board, now) ?? Infinity) };
    const kept = keptCards(board, now);
    const next = { kept, ids: new Set([...purged].filter((id) => !kept.has(id))) };
    if (next.ids.size === 0) edit = undefined;
    else if (!emptiesNoMore(next, scope)) edit = (chat) => purgaInstantaneas([chat], scope.ids, scope.kept);
    scope = next;
  }

  return {
    async current() {
      // A board that comes too late for this write has its register applied by a pass of its own.
      await within(context.services.clock, waits.filterPatience, attemptAsync(lookAtBoard), undefined);
      if (folder.known && folder.purged.size > 0) follow(folder.known.board, folder.known.at);
      return edit;
    },
  };
}
