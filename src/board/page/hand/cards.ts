// What the user does with cards: each step is saved and shown at once.
import { attemptAsync } from '../../../base/answer.ts';
import { closeKbFilter, kbFilterState } from '../../../chat/page/find/index.ts';
import { cambiaLineaHecha, isNewestLine, isReviewed } from '../../../chat/page/index.ts';
import { fillPlaceholder, showToast, t } from '../../../ui/page/index.ts';
import { kb, kbCardAnywhere, kbIsAll } from '../../live/general.ts';
import { doneLinesOf, openLines } from '../../operations/answers.ts';
import { addCard, duplicateCards, moveCardsToBoard, removeCards } from '../../operations/cards.ts';
import { type Drop, dropCards } from '../../operations/drop.ts';
import type { Board } from '../../records.ts';
import { outside, session } from '../outside.ts';
import { renderKanban } from '../view/paint.ts';
import { startInlineTitle } from './inline/card-title.ts';
import { endInlineEdit } from './inline/open.ts';
import { clearKbSel, selection } from './selection.ts';
import { keepingFocus } from './stops.ts';

export function saveAndShow(): void {
  session.saveKanban();
  renderKanban();
}

/** Tells on which board a new card is born. On the General board nothing else shows it. */
export function tellNewCardBoard({ name }: Board): void {
  if (kbIsAll(session.live.KB)) {
    showToast(fillPlaceholder(t('kbNewCardOn'), 'board', name || t('kbDefaultBoard')));
  }
}

export function kbNewCardIn(colId: string): void {
  const added = addCard(session.live.KB, colId, outside.clock);
  if (!added) return;
  tellNewCardBoard(added.board);
  // It would hide a card that has no text yet.
  if (kbFilterState._kbFilter) closeKbFilter();
  saveAndShow();
  startInlineTitle(added.card.id);
}

/** Makes a card in the chosen column, or the first. */
export function kbQuickNewCard(): void {
  // The title before it gets a step of its own, which stays when the new card is undone.
  endInlineEdit();
  if (session.state._kbWriteT) session.kbWriteNow();
  const { cols } = kb(session.live.KB);
  const column = cols.find(({ id }) => id === selection.kbSelectedCol) ?? cols[0];
  if (column) kbNewCardIn(column.id);
}

export function kbDuplicateCards(ids: readonly string[]): void {
  duplicateCards(session.live.KB, ids, outside.clock);
  saveAndShow();
}

export function kbMoveCardsToBoard(ids: readonly string[], boardId: string): void {
  if (!moveCardsToBoard(session.live.KB, ids, boardId, outside.clock)) return;
  session.saveKanban();
  clearKbSel();
  keepingFocus(renderKanban);
}

/** What names the card in any chat, for good. */
const kbReferenciaDeTarjeta = (cardId: string) => `[${cardId}]`;

export async function kbCopiaReferencia(ids: readonly string[]): Promise<void> {
  const references = ids.filter(Boolean).map(kbReferenciaDeTarjeta);
  if (references.length === 0) return;
  const copied = await attemptAsync(() => outside.api.clipWrite(references.join('\n')).then(() => true));
  const success = references.length === 1 ? 'kbRefCopied' : 'kbRefsCopied';
  showToast(t(copied ? success : 'kbRefCopyFail'));
}

/** Marks answers as reviewed, but for those that another card shows by now. */
function acceptLines(lines: Iterable<string>): void {
  const open = openLines(session.live.KB);
  for (const line of lines) {
    if (!isReviewed(line) && !open.has(line)) cambiaLineaHecha(line, true, isNewestLine(line));
  }
}

export function kbDeleteCards(ids: readonly string[]): void {
  const { KB } = session.live;
  const { kbSelCards } = selection;
  const lines = [...doneLinesOf(KB, ids)].filter((line) => !isReviewed(line));
  const chosen = [...kbSelCards];
  const before = { antes: JSON.stringify(KB), undoAntes: [...session.state.kbUndo] };
  const tarjetas = removeCards(KB, ids);
  for (const id of ids) kbSelCards.delete(id);
  const isGone = session.kbEntierra({
    ids,
    ...before,
    retirados: { tarjetas },
    alConfirmar: () => acceptLines(lines),
  });
  if (isGone) session.saveKanban();
  else {
    kbSelCards.clear();
    for (const id of chosen) if (kbCardAnywhere(session.live.KB, id)) kbSelCards.add(id);
  }
  keepingFocus(renderKanban);
}

/** Moves cards to where they were let go. Those at work that leave "En proceso" are stopped. */
export function dropOnBoard(drop: Drop): void {
  const { cards, clock } = outside;
  const { moved, toStop, someStayed } = cards.inOnePass(() =>
    dropCards(session.live.KB, drop, clock, (card) => cards.kbCardWorking(card)),
  );
  for (const card of toStop) cards.kbStopCard(card, { forzarCorte: true, tambien: moved });
  if (someStayed) showToast(t('kbColNotOnBoard'));
  if (moved.length > 0) session.saveKanban();
  renderKanban();
}
