import { clearProgress, clearStatus, setPanelBusy } from '../../../chat/page/index.ts';
import { isHalfPanel, setHalfView } from '../grid/index.ts';
import { dropPendingWork } from '../live-panels.ts';
import type { ChatPanel } from '../panel.ts';
import { updatePlaceholder } from '../panel-name.ts';
import { unmarkLoad } from './load-marks.ts';
import { renderConversation } from './window.ts';

/** So that a change of model cannot revive a chat that was answered, and the next limit gets its own notice. */
export function endWaits(panel: ChatPanel): void {
  panel._codexRetryTimer?.();
  Object.assign(panel, {
    _codexRetryTimer: null,
    _codexRetrying: false,
    _codexRetries: 0,
    _waitingTokens: false,
    _tokenResetAt: 0,
    _tokenMsgShown: false,
  } satisfies Partial<ChatPanel>);
}

/** Nothing of the chat that the panel had may start a turn in the next one, or be saved as its state. */
export function leaveChat(panel: ChatPanel): void {
  dropPendingWork(panel);
  panel._apiRetryTimer?.();
  panel._corteTimer?.();
  Object.assign(panel, {
    convId: null,
    history: [],
    queue: [],
    _queueRestored: false,
    _pendingTitle: null,
    _modelosVetados: undefined,
    _apiRetryTimer: null,
    _corteTimer: null,
    _connStalled: false,
    _stoppedUnfinished: false,
    _userStopped: 0,
    _turnTaskUsers: undefined,
    _recoveredCheckpointId: null,
  } satisfies Partial<ChatPanel>);
}

/** Leaves a blank panel with its draft and its model. Stopping a running request is up to the caller, who knows why. */
export function clearPanel(panel: ChatPanel): void {
  if (isHalfPanel(panel)) setHalfView(panel, false);
  clearStatus(panel);
  clearProgress(panel.reqId, panel);
  unmarkLoad(panel);
  endWaits(panel);
  leaveChat(panel);
  setPanelBusy(panel, false);
  Object.assign(panel, {
    stick: true,
    _finalizing: false,
    _finalizingToken: null,
    _queueCommitting: null,
    _steerAfter: false,
    _steerReq: false,
    _steerHandled: false,
    _hydrating: false,
    _persistPending: false,
    _runAfterHydrate: false,
  } satisfies Partial<ChatPanel>);
  renderConversation(panel, []);
  updatePlaceholder(panel);
}
