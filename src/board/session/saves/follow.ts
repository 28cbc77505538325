// Carries out what the store's answer asks for.
import { parseJson } from '../../../base/json.ts';
import { t } from '../../../ui/strings.ts';
import { named } from '../../../workspaces/writer/older-copy.ts';
import type { StoredBoardDocument } from '../../records.ts';
import type { SendResult } from '../answer.ts';
import type { KeptCopy, SessionCore } from '../ports.ts';
import { keepRefused } from './cache.ts';
import { type Change, decide, type Next, type StoreAnswer } from './decide.ts';
import { commonGround } from './ground.ts';
import { kbIntentoReintento } from './intents.ts';
import type { Send } from './send.ts';
import { isTextOf, restamp } from './stamp.ts';
import { kbAvisaCopia, kbAvisaDisco } from './warnings.ts';

const OLDER_COPY =
  'se ha detectado una copia más antigua en la carpeta; se conserva tu tablero, y la copia queda en Deshacer';
const OLDER_WITH_MORE = 'la carpeta tenía una copia más antigua del tablero: queda en Deshacer';
const OLDER_JOINED =
  'la carpeta tenía una copia más antigua del tablero: las tarjetas que solo ella tenía están en el tuyo';

/**
 * Cards with an empty name are listed under the `kbUntitled` text, so the list has no gaps.
 */
const deletedCardsNotice = ({ deleted, hadCards, isNextInUndo }: KeptCopy) =>
  'En la carpeta había una copia más antigua del tablero. Se conserva el tuyo' +
  (hadCards ? ', con las tarjetas que solo ella tenía' : '') +
  '. Ctrl+Z en el tablero recupera lo que ' +
  `borraste después: ${named(deleted.map((name) => name || t('kbUntitled')))}.` +
  (isNextInUndo ? ' Un segundo Ctrl+Z deja además las otras tarjetas como estaban en la copia.' : '');

/**
 * `gen` may be absent from a `SendResult`. The functions below write it into `rev`, so `refuse`
 * fills in 0 first.
 */
type Numbered = SendResult & { gen: number };

export function createFollowing(core: SessionCore) {
  const { live, parts, state } = core;

  /**
   * Notes that the disk has what was sent. Only the generation changes in the texts, so no edit made meanwhile is taken
   * for saved.
   */
  function confirm({ text }: Send, { gen, docId, hash }: Numbered): void {
    // The store's identity is used only by a board that has none. This must be read before
    // `live.KB` is given its `docId` below.
    const given = live.KB.docId ? undefined : docId;
    const saved = restamp(text, gen, given);
    const last = state._kbLastSaved ?? text;
    // The page may have written a newer text while this one was on its way. If A was sent, B
    // written since and the answer says 6, then `saved` is A at 6 and `written` is B at 6: the
    // base is what the disk has, and the cache keeps the newer edits.
    const written = last === text ? saved : restamp(last, gen, given);
    Object.assign(live.KB, { rev: gen, docId: live.KB.docId || docId });
    state._kbDisco = { ok: true, gen };
    state._kbUltimoEnviado = saved;
    state._kbUltimoConfirmado = saved;
    state._kbBase = saved;
    // The confirmed text is now the base, so the earlier sends are no longer needed to find common
    // ground.
    state._kbEnviados = [];
    state._kbLastSaved = written;
    parts.cacheBoard(written, { gen, hash });
    parts.settleDeletions(() => parseJson(saved));
  }

  /** Builds the next save on what the disk holds. */
  function moveOn({ gen, hash, value }: Numbered): void {
    // Also lowers the generation: with the live board at 5 and an older file at 3, the next save
    // builds on 3, which is what the disk has.
    live.KB.rev = gen;
    if (hash) state._kbHashVisto = `${gen}:${hash}`;
    if (value) state._kbBase = JSON.stringify(value);
  }

  function keepOlder(copy: StoredBoardDocument, { externo, hash, meeting }: Numbered): void {
    // Only an explicit `isOlder` from the meeting counts as known. A copy judged older by its
    // lower generation alone is passed on as not known.
    const kept = parts.kbGuardaCopiaAntigua(copy, { isKnown: meeting?.isOlder === true, hash });
    // At most one notice is shown, and the one about deleted cards comes first because it names
    // what undo can bring back.
    if (kept.deleted.length > 0) core.showNews(deletedCardsNotice(kept));
    else if (externo && kept.isInUndo) kbAvisaCopia(core, OLDER_COPY);
    else if (kept.hadCards) kbAvisaCopia(core, kept.isInUndo ? OLDER_WITH_MORE : OLDER_JOINED);
  }

  /** Takes in what the disk holds. False when the live board then has nothing that the disk lacks. */
  function take(change: Change, answer: Numbered): boolean {
    const { gen, hash, value, meeting } = answer;
    if (change === 'moveOn' || change === 'keepOlder') moveOn(answer);
    // Without a document there is nothing to take in, as when the file is gone, and the live board
    // still has to be written.
    if (!value) return true;
    if (change === 'keepOlder') keepOlder(value, answer);
    if (change === 'takeBack') parts.kbAdopta(value, gen, hash);
    if (change !== 'unite' && change !== 'adopt') return true;
    // Worked out before the boards are joined, so that what this page sent itself does not pass
    // for the other writer's change.
    state._kbBase = commonGround(state._kbBase, state._kbEnviados, value);
    const bringIn = change === 'unite' ? parts.kbUneConflicto : parts.kbAdoptaConAviso;
    return bringIn(value, gen, hash, meeting);
  }

  function accept(answer: StoreAnswer & { ok: true }, send: Send, next: Next): SendResult {
    state._kbAvisoDisco = false;
    // A late answer whose generation is not above the live one brings no change. Confirming it
    // would set `rev` back.
    if (next.change) confirm(send, answer);
    return answer;
  }

  function refuse(answer: SendResult, { intent, sync }: Send, next: Next): SendResult {
    // Read before `take` can change it. With the live board at 5 and an older file at 3, the
    // resend builds on 3 but still carries 5 as `minGen`.
    const { rev } = live.KB;
    const { gen = 0, hash, value, why } = answer;
    if (next.latch) state._kbDisco = { ok: false, ...state._kbDisco, readOnly: true, why };
    if (!answer.conflict && !next.change) keepRefused(core, sync);
    // The live board gives way to that of another folder, so nothing is sent again; a resend would
    // write into that folder.
    if (next.change === 'replace' && value) {
      parts.kbAdoptaConAviso(value, gen, hash);
      return { ok: false, conflict: true, adoptado: true, gen };
    }
    // Nothing is left to send, so the save counts as done, and neither a warning nor a retry
    // follows.
    if (next.change && !take(next.change, { ...answer, gen })) return { ok: true, gen };
    if (next.warning !== undefined) kbAvisaDisco(core, next.warning);
    if (next.retryIn) parts.kbProgramaTick(next.retryIn, kbIntentoReintento(intent));
    if (!next.resend) return answer;
    // The text is made only now, so that it includes what `take` brought in. `retry: true` makes a
    // further conflict wait instead of being resent at once, which ends the recursion.
    const text = JSON.stringify(live.KB);
    return parts.kbEnviaADisco(text, { intent: intent ?? 'retry', sync, retry: true, minGen: rev });
  }

  /**
   * The sent texts that the disk may hold. A save that failed may have reached it all the same: the last such text
   * stays, with those on their way.
   */
  function stillSent(answer: StoreAnswer | null | undefined, { text }: Send): string[] {
    const { _kbEnviados: sent, _kbEnVueloN } = state;
    // With one save in flight and three texts, `slice(-2)` keeps the last two.
    if (!answer || 'error' in answer) return sent.slice(-1 - _kbEnVueloN);
    // Drops one entry even if the same text was sent twice. When the text is not in the list,
    // `lastIndexOf` gives -1 and all entries stay.
    return sent.filter((_, at) => at !== sent.lastIndexOf(text));
  }

  return function follow(answer: StoreAnswer | null | undefined, send: Send): SendResult {
    const { docId, rev = 0 } = live.KB;
    if (answer?.gen !== undefined) state._kbGenMax = Math.max(state._kbGenMax, answer.gen);
    // Must come before `decide`: `isOwn` searches this list, and a text that was just refused
    // should no longer count as one that may have landed.
    state._kbEnviados = stillSent(answer, send);
    const isOwn = (document: StoredBoardDocument) => state._kbEnviados.some((text) => isTextOf(text, document));
    const next = decide(answer, send, { rev, docId, isOwn });
    // Forgetting the last sent text also keeps the cache from marking a copy as being on the disk.
    // It happens for a missing answer too, before the return below.
    if (!next.stillKnown) state._kbUltimoEnviado = null;
    if (!answer) return { ok: false, error: 'sin respuesta' };
    return answer.ok ? accept(answer, send, next) : refuse(answer, send, next);
  };
}
