export { resumeManager, tieManagerLines } from './chat/index.ts';
export { managerView, start } from './start.ts';
