export { lastLoopTask, loopPanel, loopQuestion } from './chat/index.ts';
export { loadLoops, loopDirectives, loopView, start, stopLoops } from './start.ts';
export { renderLoopsView } from './view/index.ts';
