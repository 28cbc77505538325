export { resumeManager, tieManagerLines, zuvPanel } from './chat/index.ts';
export { renderZuvBoard } from './overview/index.ts';
export { managerView, start } from './start.ts';
