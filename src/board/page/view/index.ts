import { addView, viewInFront } from '../../../conversations/page/index.ts';
import { $, create } from '../../../ui/page/index.ts';
import { kbColTitle } from '../../live/columns.ts';
import { kb } from '../../live/general.ts';
import { kbCardEl } from '../card/index.ts';
import { session } from '../outside.ts';

const BOARD = 'kanban';

export const isBoardShown = () => viewInFront()?.name === BOARD;

export function renderBoardName(): void {
  $<HTMLInputElement>('kbBoardName').value = kb(session.live.KB).name;
}

export function renderKanban(): void {
  const board = kb(session.live.KB);
  const columns = board.cols.map((column) => {
    const cards = (board.cardOrder[column.id] ?? []).flatMap((cardId) => board.cards[cardId] ?? []);
    const body = create('div', { className: 'kb-col-body' }, ...cards.map(kbCardEl));
    const head = create(
      'div',
      { className: 'kb-col-head' },
      create('div', { className: 'kb-col-title' }, kbColTitle(column)),
    );
    const element = create('div', { className: 'kb-col' }, head, body);
    element.dataset.col = body.dataset.col = column.id;
    return element;
  });
  $('kbBoard').style.gridTemplateColumns = `repeat(${Math.max(board.cols.length, 1)}, minmax(0, 1fr))`;
  $('kbBoard').replaceChildren(...columns);
}

export const repaintIfShown = () => void (isBoardShown() && renderKanban());

export function startView(): void {
  addView({
    name: BOARD,
    level: 'board',
    tab: { id: 'tbKanban', textContent: 'Kanban', title: 'Kanban board (full screen)' },
    element: () => $('kanbanView'),
    onShow() {
      renderBoardName();
      renderKanban();
    },
    undo: (redo) => !redo && session.kbUndoLast(),
  });
}
