// The button that sends a message, and stops the chat's turn while one runs.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { abortTurn, type ChatPanel, hostOf } from '../../../conversations/page/panels/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import { STOP_NOT_SAVED, STOPPED_BY_USER } from '../../endings.ts';
import { outside } from '../outside.ts';
import { endPctOf } from '../status/percent.ts';
import { refreshOverview } from '../status/routing.ts';

const WARNING_MS = 6000;

/** How long somebody takes from seeing that a turn works to pressing its button. */
const REACTION = 400;

/** When the last turn of a panel ended, unless the user had stopped it. */
const endedAt = new WeakMap<ChatPanel, number>();

const stoppedByUser = new WeakSet<ChatPanel>();

/** Whether the user has seen the button say "stop". It may have changed in this very moment. */
function saysStop(panel: ChatPanel): boolean {
  const sinceEnd = outside.clock.monotonic() - (endedAt.get(panel) ?? Number.NEGATIVE_INFINITY);
  return panel.busy || sinceEnd < REACTION;
}

function paintSendBtn(button: HTMLElement, busy: boolean): void {
  (button.firstElementChild ?? button).textContent = busy ? '✕' : '↑';
  button.ariaLabel = busy ? 'Detener' : 'Enviar';
  button.classList.toggle('stop', busy);
}

/**
 * Notes and shows whether a turn runs. An agent's chat calls `setBusy` of `conversations`, which also gives back the
 * model that a card had lent.
 */
export function setPanelBusy(panel: ChatPanel, busy: boolean): void {
  const wasStopped = stoppedByUser.delete(panel);
  if (panel.busy && !busy && !wasStopped) endedAt.set(panel, outside.clock.monotonic());
  panel.busy = busy;
  panel._waits = '';
  attempt(() => outside.board.refreshKbAgentPills());
  if (busy) {
    panel._lastActivity = outside.clock.now();
    panel._waitingTokens = false;
    panel._tokenResetAt = 0;
  } else {
    endPctOf(panel);
  }
  paintSendBtn(panel.sendBtn, busy);
  refreshOverview();
}

/** Stops the turn, before anything waits: a store that fails or hangs cannot keep it running. */
export async function abortMessage(panel: ChatPanel): Promise<void> {
  stoppedByUser.add(panel);
  attempt(() => outside.turns.markUserStopped(panel));
  hostOf(panel).showStopping();
  abortTurn(panel, STOPPED_BY_USER);
  const saved = await attemptAsync(() => outside.turns.markUserStoppedDurably(panel));
  if (!saved) showToast(STOP_NOT_SAVED, WARNING_MS);
}

/**
 * Has the button send or stop. A press does what it said when the user decided on it, or nothing: a turn may end under
 * the pointer, and the second half of a double click would undo the first, or send half a draft.
 */
export function followSendBtn(panel: ChatPanel, send: () => void): void {
  const { sendBtn } = panel;
  let saidStop = false;
  sendBtn.addEventListener('mousedown', () => {
    saidStop = saysStop(panel);
  });
  sendBtn.addEventListener('click', ({ detail }) => {
    const isByKey = detail === 0;
    if (isByKey) saidStop = saysStop(panel);
    if (detail > 1 || saidStop !== panel.busy) return;
    if (panel.busy) void abortMessage(panel);
    else send();
  });
  // Held down, Enter would go on pressing it.
  sendBtn.addEventListener('keydown', (event) => event.repeat && event.preventDefault());
}
