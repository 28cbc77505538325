import { _doneKeyOf, appendAppAction, makeRunLine } from '../../chat/page/index.ts';
import { create, type TextKey, t } from '../../ui/page/index.ts';
import type { ChatHost } from '../live/host.ts';
import type { ChatMessage } from '../records.ts';
import { scrollToBottom } from './grid/scrolling.ts';
import { hostOf } from './panels/hosts.ts';
import type { ChatPanel } from './panels/panel.ts';
import { messageOf } from './record/draw.ts';

/** What comes below a reply once it stands in the chat. */
export function replyLines(panel: ChatPanel): Pick<ChatHost, 'drawLines' | 'warn' | 'doubt'> {
  /** Adds lines in front of the time, which ends the bubble. */
  function append(message: ChatMessage, linesFor: (bubble: Element) => void): void {
    const bubble = [...panel.messages.children].findLast((element) => messageOf(element) === message);
    if (!bubble) return;
    linesFor(bubble);
    const time = bubble.querySelector(':scope > .msg-ts');
    if (time) bubble.append(time);
    scrollToBottom(panel);
  }
  /** Warns below a reply, once for each kind. */
  const warnWith = (kind: string, label: TextKey) => (message: ChatMessage, issue: string) =>
    append(message, (bubble) => {
      if (bubble.querySelector(`:scope > .${kind}`)) return;
      bubble.append(create('div', { className: `meta ${kind}` }, `⚠ ${t(label)}: ${issue}`));
    });
  return {
    drawLines(message) {
      const { runTask, appActions, appSummary, appRk, appSoloRegistro } = message;
      const newest = hostOf(panel)
        .history()
        .findLast((one) => one.appRk);
      append(message, (bubble) => {
        for (const line of bubble.querySelectorAll(':scope > :is(.run-task-line, .app-action)')) line.remove();
        if (runTask) bubble.append(makeRunLine(runTask));
        if (!appActions && !appSummary) return;
        const chatKey = _doneKeyOf(panel);
        // The chat waits for its user again only when no later line stands below.
        const isFresh = newest === message;
        appendAppAction(bubble as HTMLElement, appActions, appSummary, chatKey, appRk, appSoloRegistro, isFresh);
      });
    },
    warn: warnWith('nn-warn', 'nnWarn'),
    doubt: warnWith('critic-warn', 'criticWarn'),
  };
}
