// The one way in which cards, columns and boards are deleted. A deletion that the disk does not take is undone.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { docsDistintos } from '../../../base/identity.ts';
import { parseJson } from '../../../base/json.ts';
import { APP_NAME } from '../../../base/product.ts';
import { cardIds, isPurged, isTombstoned } from '../../document.ts';
import type { KanbanCard } from '../../records.ts';
import type { SendResult } from '../answer.ts';
import type { Burial, Deletion, SessionCore } from '../ports.ts';
import type { Removed } from '../state.ts';
import { photoOfDeletion } from '../undo/gave-way.ts';
import { keepPendingStep } from '../undo/pending.ts';
import { isBuriedIn } from './buried.ts';
import { createRefusal, isStepOf, type Written } from './refusal.ts';

/** Tells whoever has the task of a deleted card, but not before the disk has taken the deletion. */
function createGoneCards({ cardsGone, live }: SessionCore) {
  /** Cards that were deleted here, and not known to be so on the disk. */
  const waiting = new Map<string, KanbanCard>();

  /** Tells of deleted cards once the change of the board is over, of which this is a part. */
  function tellOfGone(cards: readonly KanbanCard[]): void {
    if (cards.length > 0) void Promise.resolve().then(() => attempt(() => cardsGone(cards)));
  }

  return {
    tellOfGone,

    awaitDeletion({ tarjetas = {}, tableros = {} }: Removed): void {
      const cards = [tarjetas, ...Object.values(tableros).map((board) => board.cards)].flatMap(
        Object.values<KanbanCard>,
      );
      for (const card of cards) waiting.set(card.id, card);
    },

    settleDeletions(readDisk: () => unknown): void {
      if (waiting.size === 0) return;
      const onDisk = readDisk();
      for (const id of cardIds(live.KB)) waiting.delete(id);
      const gone = [...waiting.values()].filter(({ id }) => isTombstoned(onDisk, id) || isPurged(onDisk, id));
      for (const { id } of gone) waiting.delete(id);
      tellOfGone(gone);
    },
  };
}

const REPEAT = 'El tablero se ha actualizado desde el disco: repite el borrado';
const FOLDER_NOT_FLUSHED = `⚠ Borrado guardado, pero el disco aún no ha confirmado la carpeta: ${APP_NAME} sigue reintentando`;

export function createDeletion(core: SessionCore): Deletion {
  const { clock, live, parts, state, toast } = core;
  const refuse = createRefusal(core);
  const { awaitDeletion, ...goneCards } = createGoneCards(core);

  /** Whether another writer's board has come into the live one, where what was deleted stands again. */
  const isUndone = (burial: Burial, written: Written) =>
    docsDistintos(written, live.KB) || !isBuriedIn(live.KB, burial);

  /**
   * Adds the undo step, and one for an edit that had none yet: undoing the deletion leaves that alone. There is none for
   * what another writer had deleted already.
   */
  function addStep(antes: string): string | undefined {
    keepPendingStep(core, antes);
    const step = photoOfDeletion(JSON.parse(antes), live.KB) ?? undefined;
    if (step) parts.pushUndo(step);
    return step;
  }

  /**
   * Follows a deletion until the disk has answered. It has stood in memory since it was sent, and so may other edits
   * and writes.
   */
  async function follow(burial: Burial, written: Written, sent: SendResult): Promise<void> {
    const { _kbUltimoConfirmado } = state;
    let answer: SendResult | undefined = sent;
    while (answer?.promesa) answer = await answer.promesa;
    // These leave it to the next send.
    const isOpen = !answer || answer.conflict || answer.sinCambios;
    if (isOpen || isUndone(burial, written)) return;
    if (answer?.ok) {
      burial.alConfirmar?.();
      return;
    }
    const confirmed = state._kbUltimoConfirmado;
    const isOnDisk = confirmed !== _kbUltimoConfirmado && isBuriedIn(parseJson(confirmed), burial);
    if (isOnDisk) burial.alConfirmar?.();
    else refuse(burial, written, answer);
  }

  return {
    ...goneCards,
    kbEntierra(burial) {
      const { ids, antes, retirados, alConfirmar } = burial;
      const now = clock.now();
      const step = attempt(() => addStep(antes));
      live.KB.tombstones = { ...live.KB.tombstones, ...Object.fromEntries(ids.map((id) => [id, now])) };
      const { rev, docId } = live.KB;
      const baseline = state._kbLastSaved;
      awaitDeletion(retirados);
      state._kbRetiradosUltimos = retirados;
      const answer = attempt((): SendResult => parts.kbWriteNow('delete', true));
      state._kbRetiradosUltimos = null;
      const written: Written = { rev, docId, baseline, text: state._kbLastSaved, step };
      if (answer?.promesa) {
        void attemptAsync(() => follow(burial, written, answer));
        return true;
      }
      if (isUndone(burial, written)) {
        state.kbUndo = state.kbUndo.filter((photo) => !isStepOf(written, photo));
        toast(REPEAT);
        return false;
      }
      const isConfirmed = answer?.ok && (answer.sinApi || (answer.gen ?? -1) > (rev ?? -1));
      if (!isConfirmed) return refuse(burial, written, answer);
      if (answer.dirsync === false) toast(FOLDER_NOT_FLUSHED);
      if (answer.sinApi) goneCards.settleDeletions(() => live.KB);
      alConfirmar?.();
      return true;
    },
  };
}
