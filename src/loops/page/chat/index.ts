// The loop agent's chat, beside the list of loops.
import { modelDisplayName } from '../../../accounts/page/index.ts';
import { greenifyPriorDoneLines } from '../../../chat/page/index.ts';
import { questionIn } from '../../../conversations/index-entry.ts';
import {
  chatScreen,
  composerOf,
  keepShort,
  makeOwnPanel,
  restoreOwnChat,
  resumeOwnChat,
  startOwnChat,
} from '../../../conversations/page/index.ts';
import type { Directive } from '../../../outcome/reply-outcome.ts';
import { showToast } from '../../../ui/page/index.ts';
import { buildLoopsAgentContext } from '../../agent/context.ts';
import { loopChatDone } from '../../agent/done-line.ts';
import { ROOM, storedLoopChat } from '../../agent/host.ts';
import { lostFurtherUp } from '../../agent/lost.ts';
import { outside } from '../outside.ts';
import { loopChatHistory, loopPanel } from './state.ts';

export { tell } from './report.ts';
export { loopPanel } from './state.ts';

const TITLE = 'Chat con el agente de bucles';
/** The name under which the history lists what has left the chat. */
const IN_HISTORY = 'Agente de bucles';
const PLACEHOLDER = 'Pide un bucle…';
const WELCOME =
  'Soy el **agente de bucles**. Dime qué quieres vigilar o mejorar en bucle y lo creo; te iré dando aquí un informe ' +
  'corto de cada pasada.';

const CHOOSE_MODEL = 'Elegir modelo del agente de bucles';
const MODEL_CHOSEN = 'Agente de bucles: ';
const APP_MODEL = 'modelo de la app';

const QUEUE_UNCONFIRMED = 'No se pudo confirmar el guardado. La cola de bucles sigue pendiente.';

/** Starts the chat, whose agent may give only these directives. */
export function startLoopChat(directives: readonly Directive[]): void {
  const panel = loopPanel;
  makeOwnPanel(panel, {
    title: TITLE,
    placeholder: PLACEHOLDER,
    messages: 'loopChatMsgs',
    input: 'loopAsk',
    sendBtn: 'loopAskSend',
    attachs: 'loopAttachs',
  });
  // The name by which its estimate was stored, for a turn that outlives the page.
  panel._pctKey = 'loops';
  const { storage, clock, turnContext } = outside;
  const stored = storedLoopChat({ storage, clock }, panel, loopChatHistory);
  const host = {
    ...chatScreen(panel),
    ...composerOf(panel),
    ...stored,
    panel,
    isLive: false,
    isCurrent: () => true,
    takeModel: () => panel.model,
    context: async () =>
      (await turnContext(panel)) +
      lostFurtherUp(loopChatHistory) +
      buildLoopsAgentContext(outside.loops.list.LOOPS, clock.now()),
    directives: directives.flatMap(({ names }) => names),
    saveLayout() {},
    saveModel() {
      stored.saveModel();
      showToast(MODEL_CHOSEN + (panel.model ? modelDisplayName(panel.model) : APP_MODEL));
    },
    acceptEarlierLines: () => greenifyPriorDoneLines(panel),
  };
  startOwnChat(host, { model: 'loopChatModel', draft: 'loopChatDraft', chooseModel: CHOOSE_MODEL });
  keepShort(panel, { title: IN_HISTORY, room: ROOM, storedLength: stored.storedLength });
}

/** Brings the chat back as an earlier page left it. */
export const restoreLoopChat = () =>
  void restoreOwnChat(loopPanel, { welcome: WELCOME, queueUnconfirmed: QUEUE_UNCONFIRMED });

/** Goes on with what was cut, also when nobody opens the loops. */
export const resumeLoopChat = () => resumeOwnChat(loopPanel);

/** What the loop agent has done last; null once a new turn has begun. */
export const lastLoopTask = () => loopChatDone(outside.storage);

export const loopQuestion = () => questionIn(loopChatHistory);
