import { createReviewStore } from '../../review-store.ts';
import { outside } from '../outside.ts';

export const {
  REVIEWED,
  CONVCONFIRM,
  CONVCONFIRMAT,
  CONVLASTRK,
  loadReviews,
  nuevaClaveLinea,
  isReviewed,
  setReviewed,
  setConvConfirmed,
  setConvLastRk,
  forgetChatLines,
  carryDoneLines,
  isNewestLine,
  countAcceptance,
  autoVerdeDe,
} = createReviewStore(outside);
