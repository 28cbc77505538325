/*
 * Joins the generic two-copy load to the board's own rules and decides whether a page's save may
 * replace what is stored. `load` always reads the files, while the other calls go on from memory
 * until the files change. A save is parsed, set against the stored board, and then refused,
 * answered as a conflict or handed to `accept`. What was known has to be noted before a load,
 * because loading overwrites `kept.last`. The page copy is kept in step on the way and supplies
 * the `meeting` of a conflict.
 */
import { randomUUID } from 'node:crypto';
import { attempt } from '../../../base/answer.ts';
import { docIdOf, docsDistintos } from '../../../base/identity.ts';
import { parseJson, recordOf } from '../../../base/json.ts';
import { isGeneration } from '../../../base/main/two-copy-envelope.ts';
import type { SaveBase } from '../../../workspaces/stored.ts';
import type { BoardConflict, BoardLoadAnswer, BoardSaveAnswer, BoardSaveRequest, SaveIntent } from '../../channels.ts';
import { cuentaTarjetas, todasEnterradas, validaTablero } from '../../document.ts';
import { registrosNuevos } from '../../merge.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { boardPhoto, recoverBoard } from '../../recovery.ts';
import { sinTarjetasRotas } from '../../without-cards.ts';
import { type Kept, repair, type Stored, ultimo } from './kept.ts';
import { type LoadRules, load, setAside } from './load.ts';
import { createPageCopy, type LastSaveFile } from './page-copy.ts';
import { accept, conflict, foreign, hasOtherBytes, holdsBytes, missedForeignWrite, untilUndisturbed } from './swap.ts';

type Board = StoredBoardDocument;
type Request = Partial<BoardSaveRequest>;

/**
 * Typed `unknown[]` so that `includes` takes whatever intent arrives, while `satisfies` still
 * checks the listed names.
 */
const MAY_EMPTY: unknown[] = ['delete', 'reset', 'undo'] satisfies SaveIntent[];
const MAY_EXCEED_CAP: unknown[] = ['delete', 'purge'] satisfies SaveIntent[];

/**
 * Whether the save would empty the board unasked. A board made empty by a failed load must never replace the real one.
 */
function emptiesUnasked(stored: Board, next: Board, { intent }: Request): boolean {
  // Going from three cards to none passes with the intent 'undo'. Without an intent it passes only
  // if `todasEnterradas` holds for the stored cards.
  return !MAY_EMPTY.includes(intent) && cuentaTarjetas(next) === 0 && !todasEnterradas(stored, next);
}

export function createBoardSide(kept: Kept<Board>, lastSave: LastSaveFile, alCargar?: (value: Board | null) => void) {
  const { kbMax } = lastSave;
  const pageCopy = createPageCopy(kept, lastSave);

  const rules: LoadRules<Board> = {
    recover: recoverBoard,
    sinTope: true,
    photoOf: (copy, recovery) => boardPhoto(copy, recovery, kept.now()),
    lastSave: pageCopy.lastSave,
    // The loser waits in its slot, and the next load takes back what only it holds.
    realign(read, taken) {
      // The repair writes over both copies, so the bytes of the other one need a slot first.
      // Without a slot `load` answers read-only.
      if (!setAside(kept, read, read.perdedora ?? read.corrupta)) return 'no-slot';
      repair(kept, read, taken);
      return 'go-on';
    },
  };

  function loadStored() {
    const outcome = load(kept, rules);
    if (!outcome.ok) return outcome;
    // `taken` predates the repair. A repair leaves the hash and fingerprint of what it wrote in
    // `cargado`, and later saves must be compared with those.
    const stored = kept.cargado ?? outcome.taken;
    attempt(() => alCargar?.(stored.value));
    return { ok: true as const, stored };
  }

  /** The stored board, from memory while the files are unchanged. Undefined when they cannot be read. */
  function current(): Stored<Board> | undefined {
    const known = ultimo(kept);
    if (known) return known;
    const loaded = loadStored();
    return loaded.ok ? loaded.stored : undefined;
  }

  function loadBoard(): BoardLoadAnswer {
    const loaded = loadStored();
    if (!loaded.ok) return loaded;
    const { gen, value, hash } = loaded.stored;
    if (!value) return { ok: true, gen, value };
    return { ok: true, gen, value, hash, ...pageCopy.read(loaded.stored) };
  }

  /**
   * Gives the purge register back what the page has dropped of it. While a copy is set aside it must not shrink, or the
   * copy's recovery would bring purged cards back.
   */
  function withWholeRegister(next: Board, stored: Board | null): Board {
    if (!stored?.purgadas) return next;
    // With a and b in the stored register and only a in the sent one, b is put back, provided that
    // a slot is still occupied.
    const dropped = registrosNuevos(next, [stored]).purgadas;
    if (dropped.size === 0 || !kept.document.hayApartadas()) return next;
    return { ...next, purgadas: { ...recordOf(next.purgadas), ...Object.fromEntries(dropped) } };
  }

  function swap(stored: Stored<Board>, sent: unknown, request: Request): BoardSaveAnswer {
    const cleaned = sinTarjetasRotas(sent);
    if (!validaTablero(cleaned)) return { ok: false, error: 'invalid' };
    const next = withWholeRegister(cleaned, stored.value);
    const { baseHash, minGen, intent } = request;
    // Without a usable base generation the save counts as built on 0, so it cannot pass over a
    // board of generation 1 or more.
    const baseGen = isGeneration(request.baseGen) ? request.baseGen : 0;
    const { gen, value } = stored;

    // Tested before the generation, so that a different document with an equal number is not taken
    // for the page's own base.
    if (docsDistintos(next, value) || hasOtherBytes(kept, stored, { baseGen, baseHash })) return foreign(stored);
    if (baseGen !== gen) return conflict(stored);
    if (value && emptiesUnasked(value, next, request)) return { ok: false, rejected: 'empty', gen, value };

    const docId = docIdOf(next) ?? docIdOf(value) ?? randomUUID();
    // A board already above the cap stays editable: with a cap of 100, one of 120 can still be
    // saved over under the wider limit of `sinTope`.
    const sinTope = MAY_EXCEED_CAP.includes(intent) || stored.bytes > kbMax;
    const linaje = pageCopy.lineageOf(next, stored, request);
    const answer = accept(kept, stored, { ...next, docId }, { minGen, sinTope, linaje });
    if (answer.ok && kept.cargado) pageCopy.saved(kept.cargado);
    return answer.ok ? answer : { ...answer, gen };
  }

  function saveOnDisk(sent: unknown, request: Request): BoardSaveAnswer {
    // Noted before anything is read. If it is generation 5 and another program wrote 6, the load
    // sets `kept.last` to 6, and only `known` still shows that the board was replaced.
    const known = kept.last;
    let stored = ultimo(kept);
    if (!stored) {
      const loaded = loadStored();
      if (!loaded.ok) return { ok: false, readOnly: true, why: loaded.why };
      stored = loaded.stored;
    }
    const replaced = known && (known.gen !== stored.gen || !holdsBytes(kept, stored, known.hash));
    const isForeign = replaced || missedForeignWrite(kept, stored, request);
    const answer = isForeign ? foreign(stored) : swap(stored, sent, request);
    if (answer.ok || !answer.conflict) return answer;
    return { ...answer, meeting: pageCopy.met(stored, request) };
  }

  function save(request?: Request): BoardSaveAnswer {
    const value = request?.value;
    const sent = typeof value === 'string' ? parseJson(value) : value;
    // Only a text can fail to parse here. A missing value goes on as undefined and is left to the
    // checks in `swap`.
    if (typeof value === 'string' && sent === undefined) return { ok: false, error: 'invalid' };
    return untilUndisturbed(() => saveOnDisk(sent, request ?? {}));
  }

  function news(base: SaveBase): BoardConflict | null {
    const stored = current();
    if (!stored?.value) return null;
    // A base without a hash is judged by its generation alone. With a hash, equal generations are
    // not enough.
    const isKnown = base.baseGen === stored.gen && (!base.baseHash || holdsBytes(kept, stored, base.baseHash));
    return isKnown ? null : { ...foreign(stored), meeting: pageCopy.met(stored, base) };
  }

  function hasNews(): boolean {
    const stored = current();
    return stored !== undefined && pageCopy.isNews(stored);
  }

  // `isReadable` is more than a look: when the files have changed it runs a full load, which may
  // repair copies and calls `alCargar`.
  return { load: loadBoard, save, isReadable: () => current() !== undefined, news, hasNews };
}
