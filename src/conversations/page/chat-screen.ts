// Where the turns of a chat show themselves, whoever stores it.
import * as chat from '../../chat/page/index.ts';
import { say } from '../../ui/page/index.ts';
import type { ChatScreen } from '../live/host.ts';
import { setBusy } from './model/card-model.ts';
import { guarded } from './panels/failures.ts';
import type { ChatPanel } from './panels/panel.ts';
import { viewInFront } from './panels/views.ts';
import { queuedBubbles } from './queued-bubbles.ts';
import { drawMessage, messageOf } from './record/draw.ts';
import { replyLines } from './reply-lines.ts';
import { showStopLine } from './stop-line.ts';

export function chatScreen(panel: ChatPanel): ChatScreen {
  return {
    // What cannot be drawn is in the history all the same, and the turn goes on.
    draw: (message) =>
      guarded(() => {
        const bubble = drawMessage(panel, message);
        if (!bubble) return;
        chat.antesDeLaCola(panel.messages, bubble);
        chat.appendSkillsMeta(bubble, message.skillsUsed);
        if (message.role !== 'user' && bubble.checkVisibility()) say(`${panel.messages.ariaLabel}: mensaje nuevo`);
      }),
    undraw: (message) => [...panel.messages.children].find((element) => messageOf(element) === message)?.remove(),
    setBusy: (busy) => setBusy(panel, busy),
    showStatus(reqId, task) {
      const key = chat.pctKeyOf(panel);
      // A turn that was lost with its page has left its estimate.
      if (task !== undefined) chat.pctClear(key);
      chat.registerProgress(reqId, panel);
      chat.showStatus(panel);
      if (task !== undefined) chat.calibratePct(key, task);
    },
    showNews: (news) => chat.showNews(panel, news),
    showRest: () => guarded(() => chat.showRest(panel)),
    showStopping: () => panel.statusEl && chat.showStopping(panel.statusEl),
    clearProgress: (reqId) => chat.clearProgress(reqId, panel),
    clearStatus: () => chat.clearStatus(panel),

    ...replyLines(panel),
    ...queuedBubbles(panel),
    showStopLine: (text) => showStopLine(panel, text),
    focus() {
      // Somebody who writes elsewhere, in a find bar, a dialog or the chat's name, or reads by keyboard, goes on there.
      const { activeElement: focused, body } = document;
      const isReading = panel.messages.contains(focused) && focused?.matches(':focus-visible');
      const isWriting = !panel.el.contains(focused) || focused instanceof HTMLInputElement;
      const isFree = focused === body || !(isReading || isWriting);
      // A selection is lost with the focus, and somebody may be copying the last answer.
      if (viewInFront()?.chat?.() === panel && isFree && !String(getSelection())) panel.input.focus();
    },
  };
}
