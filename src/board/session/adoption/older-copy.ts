// What becomes of an older copy of the board that lies in the folder. The live board gains the cards that only the copy
// has. What else it tells goes into Undo.
import { isNews } from '../../../workspaces/writer/older-copy.ts';
import { KB_ALL_ID } from '../../live/general.ts';
import { kbNormalize } from '../../live/normalize.ts';
import { conRegistros, firstOfEachId, fusionaTarjetas, registrosNuevos, tarjetasUnicas } from '../../merge.ts';
import type { BoardDocument, StoredBoardDocument } from '../../records.ts';
import type { Adoption, SessionCore } from '../ports.ts';
import { deletedSince } from '../undo/deleted-since.ts';
import { photoOfVersions } from '../undo/gave-way.ts';
import { keepPendingStep } from '../undo/pending.ts';
import { stepMarker } from '../undo/photos.ts';
import { atRest } from '../undo/returned.ts';

/**
 * The live board with the cards and deletions that only the copy knows; null when it has no such card. None goes on with a
 * task of then: it may have been done, and the card deleted so long ago that no record is left.
 */
function withCardsOf(
  older: BoardDocument,
  board: BoardDocument,
  purged: { has(id: string): boolean },
): BoardDocument | null {
  const [copy, live] = [older, board] as unknown as [StoredBoardDocument, StoredBoardDocument];
  const cards = firstOfEachId(tarjetasUnicas(copy, live).filter(({ id }) => !purged.has(id)));
  if (cards.length === 0) return null;
  const rested = cards.map((one) =>
    one.card.runState === 'running' ? { ...one, card: atRest(one.card, one.id) } : one,
  );
  const united = conRegistros(fusionaTarjetas(live, rested), registrosNuevos(live, [copy]));
  return united as unknown as BoardDocument;
}

/** `bringIn` puts a board into the live one, and `show` draws that. */
export function createOlderCopies(
  core: SessionCore,
  { bringIn, show }: { bringIn(next: BoardDocument): void; show(): void },
): Adoption['kbGuardaCopiaAntigua'] {
  const { clock, live, parts, state, storage } = core;

  /** Adds the cards that only the copy has. False when there are none. */
  function joinCards(copy: BoardDocument): boolean {
    const next = withCardsOf(copy, live.KB, parts.kbPurgadas());
    if (!next) return false;
    keepPendingStep(core);
    state.kbUndo = state.kbUndo.map(stepMarker());
    bringIn(next);
    kbNormalize(live.KB, clock);
    state._kbLastSaved = JSON.stringify(live.KB);
    show();
    return true;
  }

  /** Makes the copy's versions of what both boards have the oldest step, once for each copy. False without such a step. */
  function keepVersions(copy: BoardDocument, hash?: string): boolean {
    const photo = isNews(storage, [`copia:${hash}`]) ? photoOfVersions(live.KB, copy) : null;
    if (photo) parts.pushMergePhoto(photo, 0);
    return photo !== null;
  }

  /**
   * Makes what was deleted since a step, and answers the names that the user is to be told. The step is the newest one
   * then, else the oldest but for the copy's versions.
   */
  function keepDeleted(copy: BoardDocument, hasVersions: boolean): string[] {
    const deleted = deletedSince(live.KB, copy, parts.kbPurgadas());
    if (!deleted) return [];
    const { photo, things } = deleted;
    const isToBeTold = isNews(
      storage,
      things.map(({ id }) => id),
    );
    // Marks that a step has got since stand in front.
    const others = state.kbUndo.filter((step) => !step.endsWith(photo.slice(1)));
    const isThere = others.length < state.kbUndo.length;
    if (isToBeTold || hasVersions || !isThere) {
      state.kbUndo = others;
      parts.pushMergePhoto(photo, isToBeTold ? others.length : Number(hasVersions));
    }
    return isToBeTold ? things.map(({ name }) => name) : [];
  }

  return (document, { isKnown, hash }) => {
    // Its generation, and which board was shown there, would make two copies of one board differ.
    const copy = kbNormalize({ ...document, rev: undefined, activeId: KB_ALL_ID }, clock);
    const hadCards = !isKnown && joinCards(copy);
    const hasNoSteps = state.kbUndo.length === 0;
    const isInUndo = keepVersions(copy, hash);
    const deleted = keepDeleted(copy, isInUndo);
    return { hadCards, isInUndo, isNextInUndo: isInUndo && hasNoSteps, deleted };
  };
}
