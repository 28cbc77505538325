// Finding words: in one chat with all that it shows, names of files included, on the board, and in all chats.
export { applyKbFilter, closeKbFilter, kbFilterState, openKbBoardFilter } from './board-filter.ts';
export { findInPanel, gotoHit, openFindInAgent, openFindInKbCard } from './find-bar.ts';
export { openGlobalSearch } from './global-search.ts';
export { startFind } from './keys.ts';
export { clearFindHighlights, htmlWithoutFindMarks } from './marks.ts';
export { highlightFind } from './search.ts';
