// The manager's chat beside its board.
import { attempt } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { buildKanbanContext, cardsOutside } from '../../../cards/page/index.ts';
import { greenifyPriorDoneLines } from '../../../chat/page/index.ts';
import {
  type ChatPanel,
  chatScreen,
  composerOf,
  keepShort,
  makeOwnPanel,
  restoreOwnChat,
  resumeOwnChat,
  startOwnChat,
} from '../../../conversations/page/index.ts';
import { tgReady } from '../../../telegram/page/index.ts';
import { buildWorkspacesContext, turnContext } from '../../../turns/page/index.ts';
import { cardNames, ROOM, storedManagerChat } from '../../chat/host.ts';
import { outside } from '../outside.ts';
import { buildAgentStates } from '../overview/agent-states.ts';
import { startChoiceKeys } from './keys.ts';
import { zuvHistory, zuvPanel } from './state.ts';

export { zuvPanel } from './state.ts';

const TITLE = `Chat con ${APP_NAME}`;
const PLACEHOLDER = `Pregunta a ${APP_NAME}…`;

const WELCOME = `Hi, I'm **${APP_NAME}**. I manage every project and agent for you.

Tell me a goal up top and I'll split it across your workspaces, launch a swarm when it helps, and keep you posted — just ask me "what's everyone doing?" anytime.`;

const CHOOSE_MODEL = 'Elegir modelo';

const QUEUE_UNCONFIRMED = 'No se pudo confirmar la cola recuperada. Se conserva y el turno está detenido.';

/** What each turn of the manager is told of workspaces, agents and board. */
const managerContext = async (panel: ChatPanel): Promise<string> =>
  `${await turnContext(panel)}\n\n${buildWorkspacesContext()}${buildAgentStates()}${buildKanbanContext()}`;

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
