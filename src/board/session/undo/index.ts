import { attempt } from '../../../base/answer.ts';
import { docsDistintos } from '../../../base/identity.ts';
import { MiB } from '../../../base/sizes.ts';
import { cardIds, isTombstoned } from '../../document.ts';
import { allCards, KB_ALL_ID } from '../../live/general.ts';
import { kbNormalize } from '../../live/normalize.ts';
import type { BoardDocument, StoredBoardDocument } from '../../records.ts';
import { isAmong, sinTarjetas } from '../../without-cards.ts';
import { changedKeys } from '../adoption/changes.ts';
import { keyOf } from '../adoption/keys.ts';
import type { SessionCore, Undo } from '../ports.ts';
import { stamped } from '../saves/stamp.ts';
import { withLost } from './gave-way.ts';
import { createKeeping } from './kept.ts';
import { idsIn, keepFromUndo, withoutMade } from './made.ts';
import { mergePhoto } from './merge-photo.ts';
import { keepPendingStep } from './pending.ts';
import { asMergePhoto, type Photo, readPhoto, stepMarker } from './photos.ts';
import { withReturned, withReturning } from './returned.ts';
import { isSameBoard, withCurrent, withWriting, workedOnSince } from './versions.ts';

const MOST_CHARACTERS = 25 * MiB;
const MOST_PHOTOS = 60;

/** Its time has run out, or it stands on the board again because another computer has gone on with it. */
const NOT_IN_TRASH = 'Lo que borraste ya no está en la papelera';

/** The board to show, so that what comes back is in view. */
function boardWith({ activeId, boards }: BoardDocument, { gaveWay }: Photo): string {
  const ids = boards
    .filter(({ cards }) => Object.keys(cards).some((id) => gaveWay.has(keyOf.card(id))))
    .map(({ id }) => id);
  return activeId === KB_ALL_ID || ids.includes(activeId) ? activeId : (ids[0] ?? activeId);
}

export function createUndo(core: SessionCore): Undo {
  const { clock, live, parts, screen, state, toast } = core;
  const { kbRecuerdo, ...keeping } = createKeeping(core);

  function kbPodaUndo(): void {
    const ring = state.kbUndo;
    let characters = ring.reduce((sum, { length }) => sum + length, 0);
    while (ring.length > 1 && characters > MOST_CHARACTERS) characters -= ring.shift()?.length ?? 0;
    if (ring.length > MOST_PHOTOS) ring.shift();
  }

  function pushUndo(photo: string): void {
    state.kbUndo.push(photo);
    kbPodaUndo();
  }

  /**
   * The photo's board without deleted cards. Neither the trash nor the purged cards come back, whichever key the photo
   * keeps them under.
   */
  function withoutDeleted(document: StoredBoardDocument): BoardDocument {
    const alive = new Set(cardIds(live.KB));
    const purged = parts.kbPurgadas();
    const isGone = (id: string) => isTombstoned(live.KB, id) || (!alive.has(id) && purged.has(id));
    return kbNormalize(sinTarjetas(document, isAmong({ has: isGone })), clock);
  }

  function merged(photo: BoardDocument, { isStep, changedSince, gaveWay }: Photo): BoardDocument {
    if (gaveWay.size > 0) return withLost(live.KB, photo, gaveWay, changedSince, parts.kbPurgadas());
    const known = new Set([...idsIn(photo), ...state._kbAjenas]);
    const isChanged = (id: string) =>
      [keyOf.card, keyOf.board, keyOf.template].some((key) => changedSince.has(key(id)));
    const isMade = (id: string) => isStep && !known.has(id) && !isChanged(id);
    const staying = withWriting(withoutMade(live.KB, isMade), photo, changedSince);
    return mergePhoto(staying, withCurrent(photo, live.KB, changedSince), isStep);
  }

  /**
   * The board as the step leaves it. Null when the step would change nothing. What it leaves to the agents joins
   * `left`: an older merge photo cannot tell whether its words were replaced before a ▶ or only gave way.
   */
  function boardAfter(step: Photo, left: Set<string>): BoardDocument | null {
    const { rev = 0, docId, purgadas, tombstones } = live.KB;
    const photo = withoutDeleted(step.document);
    const worked = workedOnSince(photo, live.KB, step.isStep);
    // Work that gave way is nowhere else, whatever another writer has made of the card since.
    const since = step.gaveWay.size > 0 ? [] : [...step.changedSince, ...left];
    const changedSince = new Set([...since, ...worked]);
    const next = step.isMerge || changedSince.size > 0 ? merged(photo, { ...step, changedSince }) : photo;
    if (step.isStep && worked.length > 0) {
      const changed = new Set(changedKeys(photo, next));
      for (const key of worked) if (changed.has(key) && !step.changedSince.has(key)) left.add(key);
    }
    if (isSameBoard(next, live.KB)) return null;
    const purged = parts.kbPurgadas();
    const earlier = Object.entries(next.tombstones ?? {}).filter(([id]) => !purged.has(id));
    const staying = new Set(cardIds(next));
    // Another writer's board would bring back a card that merely lacks here.
    const unmade = cardIds(live.KB).flatMap((id) => (staying.has(id) ? [] : [[id, clock.now()]]));
    const buried = { ...Object.fromEntries([...earlier, ...unmade]), ...tombstones };
    const register = { ...(Object.keys(buried).length > 0 && { tombstones: buried }), ...(purgadas && { purgadas }) };
    const activeId = step.isDeletion ? photo.activeId : boardWith(next, step);
    return stamped({ ...next, activeId, ...register, docId }, rev);
  }

  function noteReturned(newIds: typeof state._kbVueltas): void {
    state._kbVueltas = newIds;
    for (const [former, id] of newIds) if (state._kbAjenas.has(former)) state._kbAjenas.add(id);
  }

  /**
   * Work that gave way, and an old copy, replace what is newer: that is the next step, or it would be gone for good. What
   * they bring back stays, whatever else is undone.
   */
  function keepReplaced(next: BoardDocument): void {
    if (changedKeys(live.KB, next).length > 0) pushUndo(JSON.stringify(live.KB));
    const known = new Set(idsIn(live.KB));
    const back = idsIn(next).filter((id) => !known.has(id));
    keepFromUndo(state, back);
  }

  /**
   * The board before the newest step that changes something. Those that are passed over are gone. A deletion never is:
   * whoever wants it undone would lose the words of another card.
   */
  function popBoard(): BoardDocument | 'notInTrash' | null {
    const left = new Set<string>();
    let next: ReturnType<typeof popBoard> = null;
    while (!next && state.kbUndo.length > 0) {
      const photo = readPhoto(state.kbUndo.pop() ?? '');
      if (!photo || docsDistintos(photo.document, live.KB)) continue;
      const newIds = photo.isDeletion ? withReturning(photo, live.KB, state._kbVueltas, clock) : state._kbVueltas;
      const board = boardAfter(withReturned(photo, newIds), left);
      next = board ?? (photo.isDeletion ? 'notInTrash' : null);
      if (!board) continue;
      noteReturned(newIds);
      if (photo.gaveWay.size > 0 && !photo.isDeletion) keepReplaced(board);
    }
    if (left.size > 0) state.kbUndo = state.kbUndo.map(stepMarker([...left]));
    return next;
  }

  function restore(next: BoardDocument): void {
    const atWork = new Set(allCards(live.KB).flatMap(({ id, runState }) => (runState === 'running' ? id : [])));
    parts.kbRestauraEnSitio(next);
    parts.kbConservaPurgadas();
    kbNormalize(live.KB, clock);
    // The turn that a photo names has ended.
    for (const card of allCards(live.KB)) if (card.runState === 'running' && !atWork.has(card.id)) delete card.runReqId;
    attempt(() => parts.kbWriteNow('undo', true));
  }

  return {
    ...keeping,
    pushUndo,

    pushMergePhoto(photo, place = state.kbUndo.length) {
      const kept = kbRecuerdo(photo);
      if (kept === null) return;
      const step = asMergePhoto(kept);
      state.kbUndo.splice(place, 0, step);
      kbPodaUndo();
      keeping.kbGuardaRecuerdo(step);
    },

    kbUndoLast() {
      keepPendingStep(core);
      const next = attempt(popBoard);
      if (!next) return false;
      if (next === 'notInTrash') {
        toast(NOT_IN_TRASH);
        return true;
      }
      restore(next);
      screen.repaint();
      screen.syncEmbeds();
      screen.refreshEditor();
      return true;
    },
  };
}
