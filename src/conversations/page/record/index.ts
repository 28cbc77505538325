export { catchUp } from './catch-up.ts';
export { clearPanel } from './clear.ts';
export { closePanel } from './close.ts';
export { duplicateChat, mergeChats } from './copies.ts';
export { deleteChat, deleteChats } from './delete.ts';
export { keepDraft, keepDraftFor } from './drafts.ts';
export { drawMessage, renderMsgRange } from './draw.ts';
export { isAtWork } from './holders.ts';
export { loadConversation, panelForChat } from './load.ts';
export { cancelLoad } from './load-marks.ts';
export { isUnsaved, persistConversation, saveIfUnsaved } from './persist.ts';
export { bindBottomOnImageLoad } from './pin.ts';
export {
  drawEarlierSlice,
  dropSlicesAtEnd,
  NEAR_TOP,
  RENDER_TAIL,
  renderConversation,
  renderEarlier,
} from './window.ts';
