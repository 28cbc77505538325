// The manager's chat beside its board.

import { cardsOutside } from '../../../cards/page/index.ts';
import { kbResetZuvNudge } from '../../../cards/watch-state.ts';
import { addChat, blankPanel, type ChatPanel, chatScreen } from '../../../conversations/page/index.ts';
import { storedManagerChat } from '../../chat/host.ts';
import { outside } from '../outside.ts';
import { managerContext } from './context.ts';

/** Filled by `startManagerChat`. Its column comes into the page when the view is first shown. */
export const zuvPanel = {} as ChatPanel;

export const zuvHistory: ChatPanel['history'] = [];

export function startManagerChat(): void {
  const panel = Object.assign(zuvPanel, blankPanel());
  panel.el.classList.add('zuv-chat');
  panel.messages.id = 'zuvChatMsgs';
  panel.input.id = 'zuvAsk';
  panel.sendBtn.id = 'zuvAskSend';
  panel.attachs.id = 'zuvAttachs';
  addChat({
    ...chatScreen(panel),
    ...storedManagerChat(outside.storage, panel, zuvHistory),
    panel,
    isLive: true,
    isCurrent: () => true,
    folder: () => undefined,
    takeModel: () => panel.model,
    mode: 'manager',
    context: () => managerContext(panel),
    isAgentOf: (card) => cardsOutside.cards.owners.kbIsZuvRouted(card),
    cardGroup: { kbResetZuvNudge: () => kbResetZuvNudge(cardsOutside.cards.state) },
    draft: () => ({ text: panel.input.value, attachments: panel.attachments }),
    clearDraft() {
      panel.attachments = [];
      panel.input.value = '';
    },
    saveLayout() {},
    acceptEarlierLines() {},
  });
}

/** Ties cards to the review lines of its history again. Comes once the chat index is there. */
export const tieManagerLines = () => outside.cards.religaLineasDelVigilante(zuvHistory, '');

/** Goes on with what was cut. Comes once the turns are known that an earlier page left. */
export function resumeManager(): void {}
