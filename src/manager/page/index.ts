export { resumeManager, tieManagerLines, zuvPanel } from './chat/index.ts';
export { renderZuvBoard } from './overview/index.ts';
export { sectionOpen } from './sections/index.ts';
export { managerView, start } from './start.ts';
