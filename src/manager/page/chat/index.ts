// The manager's chat beside its board.
import { attempt } from '../../../base/answer.ts';
import { cardsOutside } from '../../../cards/page/index.ts';
import { greenifyPriorDoneLines } from '../../../chat/page/index.ts';
import {
  chatScreen,
  composerOf,
  makeOwnPanel,
  restoreOwnChat,
  resumeOwnChat,
  startOwnChat,
} from '../../../conversations/page/index.ts';
import { storedManagerChat } from '../../chat/host.ts';
import { outside } from '../outside.ts';
import { managerContext } from './context.ts';
import { startChoiceKeys } from './keys.ts';
import { zuvHistory, zuvPanel } from './state.ts';
import { CHOOSE_MODEL, PLACEHOLDER, QUEUE_UNCONFIRMED, TITLE, WELCOME } from './texts.ts';

export { zuvPanel } from './state.ts';

export function startManagerChat(): void {
  const panel = zuvPanel;
  makeOwnPanel(panel, {
    title: TITLE,
    placeholder: PLACEHOLDER,
    messages: 'zuvChatMsgs',
    input: 'zuvAsk',
    sendBtn: 'zuvAskSend',
    attachs: 'zuvAttachs',
  });
  const { board, storage, clock } = outside;
  const { cards } = cardsOutside;
  const kbTrasEscribir = (chatKey: string) => board.kbTrasEscribir(chatKey);
  const whenIdle = (run: () => void) => void requestIdleCallback(run);
  const host = {
    ...chatScreen(panel),
    ...composerOf(panel),
    ...storedManagerChat({ storage, clock, kbTrasEscribir, whenIdle }, panel, zuvHistory),
    panel,
    isLive: true,
    isCurrent: () => true,
    folder: () => undefined,
    takeModel: () => panel.model,
    mode: 'manager' as const,
    context: () => managerContext(panel),
    isAgentOf: cards.owners.kbIsZuvRouted,
    cardGroup: cards.group,
    saveLayout() {},
    acceptEarlierLines: () => greenifyPriorDoneLines(panel),
  };
  startOwnChat(host, { model: 'zuvModel', draft: 'zuvDraft', chooseModel: CHOOSE_MODEL });
  startChoiceKeys();
}

/** Goes on with what was cut. Comes once the turns are known that an earlier page left. */
export function resumeManager(): void {
  const isNew = restoreOwnChat(zuvPanel, { welcome: WELCOME, queueUnconfirmed: QUEUE_UNCONFIRMED });
  if (isNew) attempt(() => outside.board.kbCuraTarjetasPendientes());
  resumeOwnChat(zuvPanel);
}

/** Ties cards to the review lines of its history again. Comes once the chat index is there. */
export const tieManagerLines = () => outside.cards.religaLineasDelVigilante(zuvHistory);
