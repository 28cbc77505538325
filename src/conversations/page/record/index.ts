export { clearPanel } from './clear.ts';
export { closePanel } from './close.ts';
export { duplicateChat, mergeChats } from './copies.ts';
export { deleteChat, deleteChats } from './delete.ts';
export { keepDraft } from './drafts.ts';
export { drawMessage, renderMsgRange } from './draw.ts';
export { loadConversation } from './load.ts';
export { cancelLoad } from './load-marks.ts';
export { persistConversation, saveIfUnsaved } from './persist.ts';
export { bindBottomOnImageLoad } from './pin.ts';
export {
  drawEarlierSlice,
  dropSlicesAtEnd,
  NEAR_TOP,
  RENDER_TAIL,
  renderConversation,
  renderEarlier,
} from './window.ts';
