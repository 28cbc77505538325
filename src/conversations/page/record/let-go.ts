// How a panel is taken away for good.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { discardPanel, takeOutPanel } from '../grid/discard.ts';
import { abortTurn, dropPendingWork } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { hasWork, isAtWork } from './holders.ts';
import { cancelLoad, unmarkLoad } from './load-marks.ts';
import { holdReadsUntil } from './stored-history.ts';

/** Discards a panel whose chat is deleted, or rests. What its turn has done is told to nobody. */
export function dropPanel(panel: ChatPanel, reason: string): void {
  attempt(() => abortTurn(panel, reason));
  dropPendingWork(panel);
  discardPanel(panel);
  unmarkLoad(panel);
}

/** Whether there is something to end. What the user has stopped is stored so, and a save would count as activity. */
function mustEnd(panel: ChatPanel): boolean {
  if (panel._hydrating || chatState.deletedConvs.has(panel.convId ?? '')) return false;
  return isAtWork(panel) || (hasWork(panel) && !outside.turns.isUserStopped(panel));
}

/**
 * Takes a panel away whose chat stays; `reason` is what the chat says of a task that this ends. The panel leaves its
 * workspace at once, but one with work is discarded only when the chat holds what was done. Whoever opens the chat
 * meanwhile reads it after that.
 */
export function letGo(panel: ChatPanel, reason: string, options: { keepsLimit: boolean }): void {
  if (!mustEnd(panel)) {
    dropPanel(panel, reason);
    return;
  }
  takeOutPanel(panel);
  cancelLoad(panel);
  const ended = attemptAsync(() => outside.turns.leave(panel, reason, options));
  const gone = ended.then(() => {
    dropPendingWork(panel);
    discardPanel(panel);
  });
  if (panel.convId) holdReadsUntil(panel.convId, gone);
}
