import { attempt } from '../../../base/answer.ts';
import { parseJson } from '../../../base/json.ts';
import { APP_NAME } from '../../../base/product.ts';
import { isTombstoned } from '../../document.ts';
import { kbNormalize } from '../../live/normalize.ts';
import type { BoardDocument } from '../../records.ts';
import type { SendResult } from '../answer.ts';
import type { Burial, SessionCore } from '../ports.ts';
import { waits } from '../saves/waits.ts';
import { isBuriedIn } from './buried.ts';
import { type Deleted, putBack } from './put-back.ts';

/** What the write of a deletion found and left. */
export interface Written {
  /** The board's generation, its identity and the undo baseline from before. */
  rev: number | undefined;
  docId: string | undefined;
  baseline: string | null;
  /** The board's text as it was written. */
  text: string | null;
  /** Its undo step. */
  step?: string;
}

const NOT_DELETED = 'No se pudo borrar: el tablero no llegó al disco';
const NO_ROOT = `la carpeta de ${APP_NAME} aún no está lista`;
const READ_ONLY = 'sólo lectura';

function reasonOf({ pending, error, rejected, readOnly }: Partial<SendResult>): string {
  if (pending) return NO_ROOT;
  return error || rejected || (readOnly ? READ_ONLY : 'error');
}

/** Whether the photo is the deletion's undo step. It may have been marked since. */
export const isStepOf = ({ step }: Written, photo: string) => step !== undefined && photo.endsWith(step.slice(1));

/** Makes the function that brings back what the disk did not let go. It answers whether the deletion stands. */
export function createRefusal(core: SessionCore) {
  const { api, clock, live, parts, screen, state, toast } = core;

  /** Whether the disk has the deletion, and only its answer was lost. */
  function isOnDisk(burial: Burial): boolean {
    const answer = attempt(() => api.kbLoadSync?.());
    if (!answer?.ok || !answer.value || !(answer.gen > (live.KB.rev ?? -1))) return false;
    if (!isBuriedIn(answer.value, burial)) return false;
    parts.kbAdopta(answer.value, answer.gen, answer.hash);
    return true;
  }

  /** An edit that had no undo step yet when the deletion came. */
  const pendingStep = ({ antes }: Burial, { baseline }: Written) =>
    baseline !== null && baseline !== antes ? [baseline] : [];

  /** Makes board and undo steps those from before, as nothing has happened since. */
  function restore(burial: Burial, written: Written): void {
    const { antes, undoAntes, retirados } = burial;
    parts.kbRestauraEnSitio(JSON.parse(antes), retirados);
    kbNormalize(live.KB, clock);
    state.kbUndo = [...undoAntes, ...pendingStep(burial, written)];
    state._kbLastSaved = JSON.stringify(live.KB);
  }

  /** Puts back what was deleted. The edits made since stay, with their undo steps. */
  function reinsert(burial: Burial, written: Written): void {
    const { antes, undoAntes, retirados } = burial;
    const onDisk = parseJson(state._kbBase);
    // What another writer has deleted as well stays deleted.
    const ids = new Set(burial.ids.filter((id) => !isTombstoned(onDisk, id)));
    const deleted: Deleted = { ids, before: JSON.parse(antes), removed: retirados };
    function withDeleted(photo: string): string {
      const document: BoardDocument = JSON.parse(photo);
      putBack(document, deleted, false);
      return JSON.stringify(document);
    }
    const isSaved = state._kbLastSaved === JSON.stringify(live.KB);
    putBack(live.KB, deleted, true);
    kbNormalize(live.KB, clock);
    const former = new Set(undoAntes);
    state.kbUndo = state.kbUndo.flatMap((photo) => {
      if (former.has(photo)) return photo;
      if (isStepOf(written, photo)) return [];
      return attempt(() => withDeleted(photo)) ?? photo;
    });
    const { _kbLastSaved } = state;
    if (isSaved) state._kbLastSaved = JSON.stringify(live.KB);
    else if (_kbLastSaved) state._kbLastSaved = attempt(() => withDeleted(_kbLastSaved)) ?? _kbLastSaved;
  }

  return (burial: Burial, written: Written, answer: Partial<SendResult> = {}): boolean => {
    parts.cancelTick();
    if (isOnDisk(burial)) {
      burial.alConfirmar?.();
      return true;
    }
    const isUntouched = live.KB.rev === written.rev && JSON.stringify(live.KB) === written.text;
    if (isUntouched) restore(burial, written);
    else reinsert(burial, written);
    state._kbUltimoEnviado = null;
    parts.cacheBoard(JSON.stringify(live.KB));
    parts.kbProgramaTick(waits.retry);
    toast(`${NOT_DELETED} (${reasonOf(answer)})`);
    screen.repaint();
    return false;
  };
}
