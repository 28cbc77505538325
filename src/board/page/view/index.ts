export { keepBoardName } from './boards.ts';
export { cardElements, isBoardShown, renderKanban, repaintIfShown } from './paint.ts';
export { hideKanban, showKanban, startView } from './start.ts';
