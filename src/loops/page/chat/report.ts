import { hostOf, isBeingRead, messageOf, undrawAll } from '../../../conversations/page/index.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { Notice } from '../../agent/lost.ts';
import { forgetOld } from '../../agent/messages.ts';
import { addReport } from '../../agent/reports.ts';
import { outside } from '../outside.ts';
import { loopChatHistory, loopPanel } from './state.ts';

const bubbleOf = (message: ChatMessage | undefined) =>
  message && [...loopPanel.messages.children].find((element) => messageOf(element) === message);

/** Adds a notice to the loop agent's chat, also while the agent works. It starts no turn. */
export function tell(notice: Notice): void {
  const host = hostOf(loopPanel);
  const message: ChatMessage = { role: 'assistant', ...notice, ts: outside.clock.now(), _aviso: true };
  const request = addReport(loopChatHistory, message);
  host.draw(message);
  const below = bubbleOf(request) ?? loopPanel.statusEl;
  const bubble = bubbleOf(message);
  if (bubble && below?.parentElement === loopPanel.messages) below.before(bubble);

  const { busy, _finalizing, _queueCommitting } = loopPanel;
  const isAtRest = !busy && !_finalizing && !_queueCommitting;
  if (isAtRest && !isBeingRead(loopPanel)) undrawAll(loopPanel, forgetOld(loopChatHistory));
  void host.save();
}
