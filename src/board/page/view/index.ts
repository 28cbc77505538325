export { addBoard, deleteBoard, renderBoardName, switchBoard } from './boards.ts';
export { cardElements, isBoardShown, renderKanban } from './paint.ts';
export { hideKanban, repaintIfShown, showKanban, startView } from './start.ts';
export { moveTabStop } from './tab-stop.ts';
