export { boardView, cardClaims } from './board-view.ts';
export { kbCardAttachments, kbFilePaths } from './content/index.ts';
export { answerLines } from './outside.ts';
export { bootPorts, kbEnRevision, redrawBoardTexts, start } from './start.ts';
