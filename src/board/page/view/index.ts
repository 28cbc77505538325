export { keepBoardName } from './boards.ts';
export { cardElements, isBoardShown, renderKanban } from './paint.ts';
export { hideKanban, repaintIfShown, showKanban, startView } from './start.ts';
