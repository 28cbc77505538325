// How the live board takes over a board that came from elsewhere: from the disk, or from another program.
import { docsDistintos } from '../../../base/identity.ts';
import { parseJson } from '../../../base/json.ts';
import { cardIds, cuentaTarjetas, todasEnterradas } from '../../document.ts';
import type { Meeting } from '../../lineage.ts';
import { allCards, kbIsAll } from '../../live/general.ts';
import { kbNormalize } from '../../live/normalize.ts';
import type { BoardDocument, KanbanCard, StoredBoardDocument } from '../../records.ts';
import type { Adoption, SessionCore } from '../ports.ts';
import { stamped } from '../saves/stamp.ts';
import type { Removed } from '../state.ts';
import { photoOfLoss } from '../undo/gave-way.ts';
import { idsIn } from '../undo/made.ts';
import { keepPendingStep } from '../undo/pending.ts';
import { asMergePhoto, stepMarker } from '../undo/photos.ts';
import { changedKeys } from './changes.ts';
import { restoreInPlace } from './in-place.ts';
import type { Judge, Side } from './judge.ts';
import { mergeBoards } from './merge.ts';
import { createOlderCopies } from './older-copy.ts';

const UPDATED = 'El tablero se ha actualizado desde la carpeta';
const UPDATED_WITH_UNDO = `${UPDATED}; lo que tenías sin guardar queda en Deshacer`;
const OTHER_BOARD = 'Esta carpeta tiene su propio tablero: es el que se muestra (el anterior era de otra carpeta)';

interface Outcome {
  /** The live board now holds what the disk lacks. */
  union: boolean;
  /** A photo of the changes of ours that gave way. */
  yielded: string | null;
}

/** The executions of the cards at work that have changed since then. */
const runsOf = (document: BoardDocument, since = 0) =>
  allCards(document).flatMap(
    ({ runState, executionId, updatedAt }) => (runState === 'running' && updatedAt >= since && executionId) || [],
  );

/**
 * A board's text without its turns. Each page knows its own alone: two that followed each other's boards would write
 * them for ever.
 */
const withoutTurns = (board: string) => board.replace(/,"runReqId":(?:null|"[^"]*")/g, '');

export function createAdoption(core: SessionCore): Adoption {
  const { clock, live, parts, screen, state, toast } = core;
  const openedAt = clock.now();
  /** The executions of cards that came with another writer's board. One from before this page may be its own. */
  let runsElsewhere = new Set<string>();

  function show(): void {
    screen.repaint();
    screen.syncEmbeds();
    screen.refreshEditor();
  }

  /**
   * The board on which page and disk last agreed. There is none before they have done so, and none for a page whose
   * cards all went without a deletion.
   */
  function agreedBoard(theirs: BoardDocument): BoardDocument | null {
    const was = parseJson(state._kbBase);
    const isEmptied = cuentaTarjetas(live.KB) === 0 && !todasEnterradas(was, live.KB);
    return was && !isEmptied && !docsDistintos(was, theirs) ? kbNormalize(was, clock) : null;
  }

  function noteRuns(next: BoardDocument): void {
    const known = new Set(runsOf(live.KB));
    runsElsewhere = new Set(runsOf(next, openedAt).filter((run) => !known.has(run) || runsElsewhere.has(run)));
  }

  /** What is to stand on the board, and what then gave way. From now on the earlier steps leave theirs as it is. */
  function unite(theirs: BoardDocument, meeting?: Meeting): { next: BoardDocument; yielded: string | null } {
    const was = agreedBoard(theirs);
    const known = new Map(Object.entries(meeting?.verdicts ?? {}));
    const changed = was ? changedKeys(was, theirs).filter((key) => known.get(key) !== 'ours') : [];
    state.kbUndo = state.kbUndo.map(stepMarker(changed));
    const ours = kbNormalize(live.KB, clock);
    if (!was) return { next: theirs, yielded: photoOfLoss(theirs, ours) };
    const sides = { was, ours, theirs, purged: parts.kbPurgadas() };
    const mergeFor = (rules: Side): [BoardDocument, Judge] => {
      const judge = { rules, clashed: false, known };
      return [mergeBoards(judge, sides), judge];
    };
    const [next, { clashed }] = mergeFor('theirs');
    noteRuns(next);
    return { next, yielded: clashed ? photoOfLoss(next, mergeFor('ours')[0]) : null };
  }

  function bringIn(next: BoardDocument, removed?: Removed | null): void {
    const known = new Set(idsIn(live.KB));
    restoreInPlace(live.KB, next, removed);
    for (const id of idsIn(live.KB)) if (!known.has(id)) state._kbAjenas.add(id);
  }

  /**
   * Tells which of the cards in `shown` the live board has lost. `onDisk` holds the deletions of this page that now
   * stand.
   */
  function tellOfLost(shown: readonly KanbanCard[], onDisk: object): void {
    const staying = new Set(cardIds(live.KB));
    parts.tellOfGone(shown.filter(({ id }) => !staying.has(id)));
    parts.settleDeletions(() => onDisk);
  }

  function takeIn(document: StoredBoardDocument, gen: number, hash?: string, meeting?: Meeting): Outcome {
    // Read before the document that holds a part of it is replaced.
    parts.kbPurgadas();
    keepPendingStep(core);
    const isOther = docsDistintos(live.KB, document);
    if (isOther) state._kbGenMax = 0;

    const shown = allCards(live.KB);
    const { activeId, tombstones } = live.KB;
    const isShownThere = !isOther && (kbIsAll(live.KB) || document.boards.some(({ id }) => id === activeId));
    // What another writer looks at turns no page here, and is no difference.
    const found = isShownThere ? { ...document, activeId } : document;
    const onDisk = JSON.stringify(stamped(found, gen));
    const theirs = kbNormalize(found, clock);
    const { next, yielded } = isOther ? { next: theirs, yielded: JSON.stringify(live.KB) } : unite(theirs, meeting);
    bringIn(stamped(next, gen), state._kbRetiradosUltimos);
    state._kbDisco = { ok: true, gen };

    parts.kbLapidasCoherentes();
    kbNormalize(live.KB, clock);
    parts.kbConservaPurgadas();
    parts.kbAjustaLapidasFuturas();

    const text = JSON.stringify(live.KB);
    // The other writer is told that its changes are known here, or they would count as news at the next start.
    const hasMore = text !== onDisk && withoutTurns(text) !== withoutTurns(onDisk);
    const union = hasMore || Boolean(meeting?.isApart);
    state._kbLastSaved = text;
    state._kbBase = union ? onDisk : text;
    state._kbEnviados = [];
    state._kbUltimoEnviado = union ? null : text;
    parts.cacheBoard(text, { gen, hash });
    if (union) parts.kbProgramaTick();
    tellOfLost(shown, isOther ? { tombstones } : document);
    show();
    return { union, yielded };
  }

  return {
    isRunElsewhere: ({ executionId }) => runsElsewhere.has(executionId ?? ''),

    kbRestauraEnSitio: (document, removed) => restoreInPlace(live.KB, document, removed),

    kbAdopta: (document, gen, hash) => void takeIn(document, gen, hash),

    kbAdoptaConAviso(document, gen, hash, meeting) {
      const isOther = docsDistintos(live.KB, document);
      const hadCards = cuentaTarjetas(live.KB) > 0;
      const { union, yielded } = takeIn(document, gen, hash, meeting);
      if (isOther) {
        // One document is never mixed into another, so this is no step of it.
        if (yielded && hadCards) parts.kbGuardaRecuerdo(asMergePhoto(yielded));
        toast(OTHER_BOARD);
        return union;
      }
      if (yielded) parts.pushMergePhoto(yielded);
      toast(yielded ? UPDATED_WITH_UNDO : UPDATED);
      return union;
    },

    kbUneConflicto(document, gen, hash, meeting) {
      const { union, yielded } = takeIn(document, gen, hash, meeting);
      if (yielded) {
        parts.pushMergePhoto(yielded);
        toast(UPDATED_WITH_UNDO);
      }
      return union;
    },

    kbGuardaCopiaAntigua: createOlderCopies(core, { bringIn, show }),
  };
}
