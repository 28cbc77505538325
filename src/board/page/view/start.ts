/*
 * Registers the board as a view and connects its listeners. startView attaches the handlers of the
 * name field, the menu, the pointer and the template drops, and then gives addView the callbacks
 * for showing, hiding, finding and undoing. Showing and hiding go through the view's name, and a
 * show repaints the board.
 */
import { attemptAsync } from '../../../base/answer.ts';
import { closeKbFilter, openKbBoardFilter } from '../../../chat/page/find/index.ts';
import { addView, areChatsInFront, hideView, scrollAllToBottom, showView } from '../../../conversations/page/index.ts';
import { $ } from '../../../ui/page/index.ts';
import { closeProjectsMenu } from '../editor/templates-menu.ts';
import { answerLines } from '../outside.ts';
import { undoOnBoard } from '../undo.ts';
import { renameBoard } from './board-name.ts';
import { closeBoardsMenu, startBoardsMenu } from './boards-menu.ts';
import { renderKanban } from './paint.ts';
import { followPointer } from './pointer.ts';
import { followTemplateDrops } from './template-drop.ts';

const BOARD = 'kanban';

const view = () => $('kanbanView');

export const showKanban = () => showView(BOARD);

export const hideKanban = () => hideView(BOARD);

function onShow(): void {
  // Not awaited, so the repaint below does not wait for its result.
  void attemptAsync(answerLines.kbCuraTarjetasPendientes);
  renderKanban();
}

function onHide(): void {
  closeBoardsMenu();
  closeProjectsMenu();
  closeKbFilter();
  if (areChatsInFront()) scrollAllToBottom();
}

function followName(): void {
  const field = $('kbBoardName');
  field.addEventListener('change', renameBoard);
  field.addEventListener('keydown', (event) => {
    // An Enter that only confirms an input method's composition must not leave the field.
    if (event.key !== 'Enter' || event.isComposing) return;
    // The same key would press the button.
    event.preventDefault();
    // Moving the focus away makes the browser fire `change` if the text was edited, and that runs
    // renameBoard.
    $('kbBoards').focus();
  });
}

export function startView(): void {
  followName();
  startBoardsMenu();
  followPointer();
  followTemplateDrops();
  addView({
    name: BOARD,
    level: 'board',
    tab: { id: 'tbKanban', textContent: 'Kanban', title: 'Kanban board (full screen)' },
    element: view,
    onShow,
    onHide,
    find: openKbBoardFilter,
    undo: undoOnBoard,
  });
}
