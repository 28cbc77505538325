export { boardView, cardClaims, startSweep } from './board-view.ts';
export { isAgentWorking, kbAgentPillState, kbRunningByConv, openPillStates } from './card/agent.ts';
export { kbRespAbiertas } from './card/answer.ts';
export { pulsePhase } from './card/run.ts';
export { kbCardAttachments, kbEditorPaste, kbFilePaths, kbSerializedContent, kbText } from './content/index.ts';
export {
  followDrops,
  followImageKey,
  followReading,
  recordsOpen,
  saveTyped,
  showIfEmpty,
} from './editor/index.ts';
export { isBoardOnDisk } from './on-disk.ts';
export { answerLines, session } from './outside.ts';
export { bootPorts, kbEnRevision, start } from './start.ts';
/** Draws the board in the language that was chosen. */
export { repaintIfShown as redrawBoardTexts } from './view/index.ts';
