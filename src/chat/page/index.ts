export { renderAttachs } from './composer/chips.ts';
export { handlePaste, isPasting, pasteState, whyNotAttached } from './composer/paste.ts';
export { abortMessage, followSendBtn, setPanelBusy } from './composer/send-button.ts';
export { dictateIntoField } from './dictation/toggle.ts';
export { greenifyPriorDoneLines } from './done-lines/acceptance.ts';
export { pintaRespuestaTarjeta } from './done-lines/card-answer.ts';
export { cambiaLineaHecha } from './done-lines/copies.ts';
export { _doneKeyOf, appendAppAction, makeDoneLine, makeRunLine, paintLine } from './done-lines/lines.ts';
export {
  autoVerdeDe,
  CONVCONFIRM,
  CONVLASTRK,
  carryDoneLines,
  forgetChatLines,
  isNewestLine,
  isReviewed,
  nuevaClaveLinea,
  setConvConfirmed,
  setConvLastRk,
  setReviewed,
} from './done-lines/reviews.ts';
export { clearRunningTask, setRunningTask } from './done-lines/running-task.ts';
export { openLocalLink } from './links/local-links.ts';
export { addMsg } from './messages/bubble.ts';
export { appendMetaLine, appendSkillsMeta, appendWorkedTokenMeta } from './messages/meta-lines.ts';
export { antesDeLaCola } from './messages/placement.ts';
export { start } from './start.ts';
export { clearStatus, pintaPlan, showStatus } from './status/line.ts';
export { setStatusSummary } from './status/markup.ts';
export { showNews } from './status/news.ts';
export { calibratePct, pctClear, pctKeyOf } from './status/percent.ts';
export { restOf, showRest } from './status/rest.ts';
export { clearProgress, registerProgress } from './status/routing.ts';
export { showStopping } from './status/timers.ts';
