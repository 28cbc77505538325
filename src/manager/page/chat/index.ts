// The manager's chat beside its board.
import { attempt } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { cardsOutside } from '../../../cards/page/index.ts';
import { greenifyPriorDoneLines } from '../../../chat/page/index.ts';
import {
  chatScreen,
  composerOf,
  keepShort,
  makeOwnPanel,
  restoreOwnChat,
  resumeOwnChat,
  startOwnChat,
} from '../../../conversations/page/index.ts';
import { tgReady } from '../../../telegram/page/index.ts';
import { cardNames, ROOM, storedManagerChat } from '../../chat/host.ts';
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
  const stored = storedManagerChat({ storage, clock, kbTrasEscribir, whenIdle }, panel, zuvHistory);
  const host = {
    ...chatScreen(panel),
    ...composerOf(panel),
    ...stored,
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
  keepShort(panel, {
    title: APP_NAME,
    room: ROOM,
    storedLength: stored.storedLength,
    cardNames: () => cardNames(board),
  });
  startChoiceKeys();
}

/** Goes on with what was cut. Comes once the turns are known that an earlier page left. */
export function resumeManager(): void {
  const isNew = restoreOwnChat(zuvPanel, { welcome: WELCOME, queueUnconfirmed: QUEUE_UNCONFIRMED });
  if (isNew) attempt(() => outside.board.kbCuraTarjetasPendientes());
  resumeOwnChat(zuvPanel);
  tgReady();
}

/** Ties cards to the review lines of its history again. Comes once the chat index is there. */
export const tieManagerLines = () => outside.cards.religaLineasDelVigilante(zuvHistory);
