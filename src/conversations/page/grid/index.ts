export { createPanel } from './create-panel.ts';
export { discardPanel, disconnectPillObserver } from './discard.ts';
export { followEnd, pinIfFollowing, resumeFollowing } from './following.ts';
export { halfPanel, isHalfPanel, loadHalfState, setHalfConv } from './half-state.ts';
export { applyGrid, applyHalfView, relayout, resetSizes, setHalfView } from './layout.ts';
export { scrollAllToBottom, scrollToBottom } from './scrolling.ts';
export { clearSelection, focusPanel, setActivePanel, spotlightPanel, toggleSelect } from './selection.ts';
export { startGrid } from './start.ts';
