// Where a card stands tells how its work stands: at work in "En proceso", waiting for the user in "Para revisar" (parked),
// or done. These moves neither save nor repaint.
import type { Clock } from '../../base/clock.ts';
import type { Board, BoardDocument, KanbanCard } from '../records.ts';
import { kbColEnProceso, kbDoneCol, kbRevisionCol } from './columns.ts';
import { kbRealBoardOf } from './general.ts';
import { columnOfCard, listOf, putOnTop, takeOut } from './order.ts';

const REASON_MAX = 300;

export function kbEnHechos(board: Board, card: KanbanCard): boolean {
  const done = kbDoneCol(board)?.id;
  if (done === undefined) return false;
  return board.cardOrder[done]?.includes(card.id) ?? card.column === done;
}

export function kbAparcada(board: Board, card: KanbanCard): boolean {
  if (card.aparcadaEn) return true;
  const review = kbRevisionCol(board);
  if (review) return listOf(board, review.id).includes(card.id);
  return Boolean(card.paraRevisarAqui) && !kbEnHechos(board, card);
}

/** For a card that leaves for the column `target`. */
export function kbDesaparca(card: KanbanCard, target: string): void {
  delete card.aparcadaEn;
  if (target !== 'review') delete card.paraRevisarAqui;
}

/** A board without a review column gets none. */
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
 * From "En proceso" to the top of "Para revisar". False when the card was not at work there: where the user has put it,
 * it stays. The run state and everything else is up to the caller.
 */
export function kbAParaRevisar(document: BoardDocument, card: KanbanCard, reason: string, clock: Clock): boolean {
  const board = kbRealBoardOf(document, card.id);
  const progress = board && kbColEnProceso(board);
  if (!board || !progress || kbEnHechos(board, card)) return false;
  const now = clock.now();
  const cut = reason.slice(0, REASON_MAX);
  const review = kbRevisionCol(board);
  if (review && card.column === review.id && listOf(board, review.id).includes(card.id)) {
    card.aparcadaEn ||= now;
    return false;
  }
  if ((columnOfCard(board, card.id) ?? card.column) !== progress.id) return false;
  if (!review) return markInPlace(card, cut, now);
  putOnTop(board, review.id, card);
  Object.assign(card, { updatedAt: now, aparcadaEn: now });
  if (cut) card.revisarMotivo = cut;
  else delete card.revisarMotivo;
  return true;
}

/** To the top of "En proceso", running. False when that changed nothing. */
export function kbATrabajando(document: BoardDocument, card: KanbanCard, clock: Clock): boolean {
  const board = kbRealBoardOf(document, card.id);
  const progress = board && kbColEnProceso(board);
  if (!board || !progress) return false;
  const stands = columnOfCard(board, card.id) === progress.id;
  if (stands && card.column === progress.id && card.runState === 'running') return false;
  if (!stands) putOnTop(board, progress.id, card);
  card.column = progress.id;
  if (card.runState !== 'running') Object.assign(card, { runState: 'running', runReqId: null });
  card.updatedAt = clock.now();
  return true;
}

function settle(board: Board, card: KanbanCard, now: number): void {
  const review = kbRevisionCol(board);
  const isListed = review && listOf(board, review.id).includes(card.id);
  if (!isListed && kbEnHechos(board, card)) {
    delete card.aparcadaEn;
    return;
  }
  if (card.runState === 'running') Object.assign(card, { runState: 'idle', runReqId: null });
  if (!review) card.paraRevisarAqui = true;
  else if (!isListed) putOnTop(board, review.id, card);
  else if (columnOfCard(board, card.id) !== review.id) {
    const list = [...listOf(board, review.id)];
    takeOut(board, card.id);
    board.cardOrder[review.id] = list;
  }
  if (review) card.column = review.id;
  card.aparcadaEn ||= now;
}

/** Whatever road a parked card took, it ends idle and in "Para revisar". */
export function kbAparcadasEnSuSitio({ boards }: BoardDocument, clock: Clock): void {
  const now = clock.now();
  for (const board of boards) {
    const review = kbRevisionCol(board);
    const listed = new Set(review ? listOf(board, review.id) : []);
    for (const card of Object.values(board.cards)) {
      const isParked = card.aparcadaEn || listed.has(card.id) || (!review && kbAparcada(board, card));
      if (isParked) settle(board, card, now);
    }
  }
}

/** It waits for the user's review. */
export function kbEnRevision(document: BoardDocument, card: KanbanCard): boolean {
  const board = kbRealBoardOf(document, card.id);
  if (!board) return false;
  const review = kbRevisionCol(board);
  if (review) return listOf(board, review.id).includes(card.id);
  return Boolean(card.paraRevisarAqui) && card.runState === 'idle' && !kbEnHechos(board, card);
}
