export { agreesToDelete } from './agreement.ts';
export { tellNewCardBoard } from './cards.ts';
export { kbDragStart } from './drag/card.ts';
export { kbColDragStart } from './drag/column.ts';
export { markHot } from './elements.ts';
export { commitInlineEdits } from './inline/open.ts';
export { openKbBoardMenu, openKbCardMenu, openKbColMenu } from './menus.ts';
export { clearKbSel, kbCardClick, paintKbSelection, selection, selectKbCol } from './selection.ts';
export { startHand } from './start.ts';
