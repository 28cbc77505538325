import { reviews } from './reviews.ts';

export { greenifyPriorDoneLines, lineaDeRevisionViva } from './acceptance.ts';
export { pintaRespuestaTarjeta, rotuloRespuesta } from './card-answer.ts';
export { cambiaLineaHecha, syncDoneLines, toggleDoneLine } from './copies.ts';
export { _doneKeyOf, appendAppAction, makeDoneLine, makeRunLine, paintLine } from './lines.ts';
export { clearRunningTask, setRunningTask } from './running-task.ts';
export { startDoneLines } from './start.ts';

export const {
  autoVerdeDe,
  CONVCONFIRM,
  CONVCONFIRMAT,
  CONVLASTRK,
  carryDoneLines,
  forgetChatLines,
  isNewestLine,
  isReviewed,
  nuevaClaveLinea,
  REVIEWED,
  setConvConfirmed,
  setConvLastRk,
  setReviewed,
} = reviews;
