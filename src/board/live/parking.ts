// Where a card stands tells how its work stands: at work in "En proceso", waiting for the user in "Para revisar" (parked),
// or done. These moves neither save nor repaint.
import type { Clock } from '../../base/clock.ts';
import type { Board, BoardDocument, KanbanCard } from '../records.ts';
import { kbColEnProceso, kbDoneCol, kbRevisionCol } from './columns.ts';
import { kbRealBoardOf } from './general.ts';
import { columnsOfCard, isListed, listOf, putOnTop } from './order.ts';

const REASON_MAX = 300;

export function kbEnHechos(board: Board, card: KanbanCard): boolean {
  const done = kbDoneCol(board)?.id;
  return done !== undefined && (isListed(board, done, card.id) ?? card.column === done);
}

export function kbAparcada(board: Board, card: KanbanCard): boolean {
  if (card.aparcadaEn) return true;
  const review = kbRevisionCol(board);
  if (review) return isListed(board, review.id, card.id) ?? false;
  return Boolean(card.paraRevisarAqui) && !kbEnHechos(board, card);
}

/** Whether the card waits for the user's review. */
export function kbEnRevision(document: BoardDocument, card: KanbanCard): boolean {
  const board = kbRealBoardOf(document, card.id);
  if (!board) return false;
  const review = kbRevisionCol(board);
  if (review) return isListed(board, review.id, card.id) ?? false;
  const rests = card.runState !== 'running' && card.runState !== 'done';
  return Boolean(card.paraRevisarAqui) && rests && !kbEnHechos(board, card);
}

/** Takes the marks of a parked card off one that leaves for the column `target`. */
export function kbDesaparca(card: KanbanCard, target: string): void {
  delete card.aparcadaEn;
  if (target !== 'review') delete card.paraRevisarAqui;
}

/** Parks the card where it stands: a board without a review column gets none. */
function markInPlace(card: KanbanCard, reason: string, now: number): boolean {
  const isMarked = card.paraRevisarAqui && card.runState !== 'running' && (card.revisarMotivo ?? '') === reason;
  if (isMarked) {
    card.aparcadaEn ||= now;
    return false;
  }
  Object.assign(card, { paraRevisarAqui: true, aparcadaEn: now, updatedAt: now });
  if (reason) card.revisarMotivo = reason;
  return true;
}

/**
 * Parks a card: from "En proceso" to the top of "Para revisar". False when the card was not at work there: where the
 * user has put it, it stays. The run state and everything else is up to the caller.
 */
export function kbAParaRevisar(document: BoardDocument, card: KanbanCard, reason: string, clock: Clock): boolean {
  const board = kbRealBoardOf(document, card.id);
  const progress = board && kbColEnProceso(board);
  if (!board || !progress || kbEnHechos(board, card)) return false;
  const now = clock.now();
  const cut = reason.slice(0, REASON_MAX);
  const columns = columnsOfCard(board, card.id);
  const review = kbRevisionCol(board);
  if (review && card.column === review.id && columns.includes(review.id)) {
    card.aparcadaEn ||= now;
    return false;
  }
  const isAtWork = columns.includes(progress.id) || (columns.length === 0 && card.column === progress.id);
  if (!isAtWork) return false;
  if (!review) return markInPlace(card, cut, now);
  putOnTop(board, review.id, card);
  Object.assign(card, { updatedAt: now, aparcadaEn: now });
  if (cut) card.revisarMotivo = cut;
  else delete card.revisarMotivo;
  return true;
}

/** Sets a card to work, at the top of "En proceso". False when that changed nothing. */
export function kbATrabajando(document: BoardDocument, card: KanbanCard, clock: Clock): boolean {
  const board = kbRealBoardOf(document, card.id);
  const progress = board && kbColEnProceso(board);
  if (!board || !progress) return false;
  const [column, ...others] = columnsOfCard(board, card.id);
  const stands = column === progress.id && others.length === 0;
  if (stands && card.column === progress.id && card.runState === 'running') return false;
  if (!stands) putOnTop(board, progress.id, card);
  card.column = progress.id;
  if (card.runState !== 'running') Object.assign(card, { runState: 'running', runReqId: null });
  card.updatedAt = clock.now();
  return true;
}

function rest(card: KanbanCard, now: number): void {
  if (card.runState === 'running') Object.assign(card, { runState: 'idle', runReqId: null });
  card.aparcadaEn ||= now;
}

/** Takes the cards out of every other column; those that the review column lacks go to its top. */
function gather(board: Board, reviewId: string, cards: readonly KanbanCard[], listed: ReadonlySet<string>): void {
  const ids = new Set(cards.map(({ id }) => id));
  for (const { id } of board.cols) {
    const list = listOf(board, id);
    if (id !== reviewId && list.some((cardId) => ids.has(cardId))) {
      board.cardOrder[id] = list.filter((cardId) => !ids.has(cardId));
    }
  }
  const coming = cards.flatMap(({ id }) => (listed.has(id) ? [] : id));
  if (coming.length > 0) board.cardOrder[reviewId] = [...coming.reverse(), ...listOf(board, reviewId)];
  for (const card of cards) if (card.column !== reviewId) card.column = reviewId;
}

function settle(board: Board, reviewId: string, now: number): void {
  const listed = new Set(listOf(board, reviewId));
  const done = new Set(listOf(board, kbDoneCol(board)?.id ?? reviewId));
  const parked: KanbanCard[] = [];
  for (const card of Object.values(board.cards)) {
    if (listed.has(card.id)) parked.push(card);
    else if (!card.aparcadaEn) continue;
    // Its stamp is left over: to be done is not to be at work again.
    else if (done.has(card.id)) delete card.aparcadaEn;
    else parked.push(card);
  }
  for (const card of parked) rest(card, now);
  if (parked.length > 0) gather(board, reviewId, parked, listed);
}

function settleInPlace(board: Board, now: number): void {
  for (const card of Object.values(board.cards)) {
    if (!kbAparcada(board, card)) continue;
    if (kbEnHechos(board, card)) {
      delete card.aparcadaEn;
      continue;
    }
    rest(card, now);
    card.paraRevisarAqui = true;
  }
}

/**
 * Brings each parked card to rest in "Para revisar", whatever road it took. This runs before each save and each
 * repaint, so it passes over the cards once.
 */
export function kbAparcadasEnSuSitio({ boards }: BoardDocument, clock: Clock): void {
  const now = clock.now();
  for (const board of boards) {
    const review = kbRevisionCol(board);
    if (review) settle(board, review.id, now);
    else settleInPlace(board, now);
  }
}
