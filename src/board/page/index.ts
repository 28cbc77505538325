export { boardView, cardClaims } from './board-view.ts';
export { kbCardAttachments, kbFilePaths } from './content/index.ts';
export { answerLines } from './outside.ts';
export { bootPorts, kbEnRevision, start } from './start.ts';
/** The language has changed. */
export { repaintIfShown as redrawBoardTexts } from './view/index.ts';
