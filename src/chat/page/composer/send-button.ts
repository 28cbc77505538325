import type { ChatPanel } from '../../../conversations/page/index.ts';
import { abortMessage, saysStop } from './busy.ts';

/**
 * A press does what the button said when the user decided on it, or nothing: a turn may end under the pointer, and the
 * second half of a double click would undo the first, or send half a draft.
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
