// The manager's chat beside its board.
import { cardsOutside } from '../../../cards/page/index.ts';
import { greenifyPriorDoneLines } from '../../../chat/page/index.ts';
import {
  addChat,
  blankPanel,
  type ChatPanel,
  chatScreen,
  composerOf,
  wireChat,
} from '../../../conversations/page/index.ts';
import { create } from '../../../ui/page/index.ts';
import { storedManagerChat } from '../../chat/host.ts';
import { outside } from '../outside.ts';
import { managerContext } from './context.ts';
import { keepDraft } from './draft.ts';
import { startChoiceKeys } from './keys.ts';
import { offerModels } from './model.ts';
import { readQueue } from './restore.ts';
import { zuvHistory, zuvPanel } from './state.ts';
import { PLACEHOLDER, TITLE } from './texts.ts';

export { resumeManager } from './restore.ts';
export { zuvPanel } from './state.ts';

function makePanel(): ChatPanel {
  const panel = Object.assign(zuvPanel, blankPanel());
  panel.el.classList.add('zuv-chat');
  panel.el.prepend(create('h2', { className: 'zuv-chat-title' }, TITLE));
  panel.messages.id = 'zuvChatMsgs';
  panel.input.id = 'zuvAsk';
  panel.input.placeholder = PLACEHOLDER;
  panel.sendBtn.id = 'zuvAskSend';
  panel.attachs.id = 'zuvAttachs';
  return panel;
}

export function startManagerChat(): void {
  const panel = makePanel();
  const { board, storage, clock } = outside;
  const { cards } = cardsOutside;
  const kbTrasEscribir = (chatKey: string) => board.kbTrasEscribir(chatKey);
  const whenIdle = (run: () => void) => void requestIdleCallback(run);
  const screen = chatScreen(panel);
  addChat({
    ...screen,
    ...composerOf(panel),
    ...storedManagerChat({ storage, clock, kbTrasEscribir, whenIdle }, panel, zuvHistory),
    panel,
    isLive: true,
    isCurrent: () => true,
    folder: () => undefined,
    takeModel: () => panel.model,
    mode: 'manager',
    context: () => managerContext(panel),
    isAgentOf: cards.owners.kbIsZuvRouted,
    cardGroup: cards.group,
    saveLayout() {},
    acceptEarlierLines: () => greenifyPriorDoneLines(panel),
  });
  readQueue();
  offerModels(panel);
  wireChat(panel);
  keepDraft(panel);
  // The next words are meant for the chat that was clicked. A key on a control leaves the focus there.
  panel.el.addEventListener('click', ({ detail }) => detail > 0 && screen.focus());
  startChoiceKeys();
}

/** Ties cards to the review lines of its history again. Comes once the chat index is there. */
export const tieManagerLines = () => outside.cards.religaLineasDelVigilante(zuvHistory);
