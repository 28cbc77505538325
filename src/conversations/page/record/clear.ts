import { clearProgress, clearStatus } from '../../../chat/page/index.ts';
import { noActivity, noChat, noHydration, noRefusedModels } from '../../live/chat.ts';
import { renew } from '../../live/fresh.ts';
import { noCardRun, noOutcome } from '../../live/outcome.ts';
import { noQueue, noRetries, noSupervision, noTokenWait, noTurn } from '../../live/turn.ts';
import { isHalfPanel } from '../grid/half-state.ts';
import { setHalfView } from '../grid/layout.ts';
import { setBusy } from '../model/card-model.ts';
import { updatePlaceholder } from '../panel-name.ts';
import { resumeFollowing } from '../panels/following.ts';
import { dropPendingWork } from '../panels/live-panels.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { unmarkLoad } from './load-marks.ts';
import { renderConversation } from './window.ts';

/**
 * Ends the wait for a limit, so that a change of model cannot revive a chat that was answered, and the next limit gets
 * its own notice.
 */
export const endWaits = (panel: ChatPanel) => renew(panel, noTokenWait());

/**
 * Empties the panel's state. Nothing of the chat that it had may start a turn in the next one, or be saved as its
 * state.
 */
export function leaveChat(panel: ChatPanel): void {
  dropPendingWork(panel);
  renew(panel, noChat(), noRefusedModels(), noActivity());
  renew(panel, noTurn(), noQueue(), noRetries(), noSupervision(), noOutcome(), noCardRun());
}

/** Leaves a blank panel with its draft and its model. Stopping a running request is up to the caller, who knows why. */
export function clearPanel(panel: ChatPanel): void {
  if (isHalfPanel(panel)) setHalfView(panel, false);
  clearStatus(panel);
  clearProgress(panel.reqId, panel);
  unmarkLoad(panel);
  leaveChat(panel);
  renew(panel, noHydration());
  setBusy(panel, false);
  resumeFollowing(panel);
  renderConversation(panel, []);
  updatePlaceholder(panel);
}
