export { applyKbFilter, closeKbFilter, kbFilterState, openKbBoardFilter } from './board-filter.ts';
export { closeFind, ensureFindBar, findInPanel, gotoHit, openFindInAgent, openFindInKbCard } from './find-bar.ts';
export { openGlobalSearch } from './global-search.ts';
export { startFind } from './keys.ts';
export { clearFindHighlights, htmlWithoutFindMarks } from './marks.ts';
export { findState, highlightFind } from './search.ts';
