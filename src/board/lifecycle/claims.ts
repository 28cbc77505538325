// Cards that a reply calls done although its turn did not carry them.
import { attempt } from '../../base/answer.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { KanbanCard } from '../records.ts';
import { KB_CIERRE_CAP, KB_VERIFY_CAP } from './budgets.ts';
import type { LifecyclePorts } from './ports.ts';
import { openCardOf, takeUp } from './take-back.ts';

/** A text for agents, in the language that they are to answer in. */
export const KB_CIERRE_CLARO_ES =
  'Una certificación, firma o atestación del proceso (la pida una skill, un revisor o tus innegociables) que no puedas ' +
  'obtener NO deja abierta una tarea hecha y comprobada: ciérrala y di en tu respuesta cuál no pudiste obtener ' +
  '(nombrarla es cumplir esa regla). Sólo cuando esa certificación ES lo que la tarea pide entregar, sin ella no está ' +
  'hecha. Tu respuesta dice en palabras claras si la tarea está hecha o qué falta exactamente.';

/** A turn whose reply is being applied. */
interface RepliedTurn {
  readonly host: ChatHost;
  readonly answer: { readonly text: string };
}

export interface Claims {
  /** Takes cards of this chat back to work that the reply calls done although the turn did not carry them. */
  kbReclamaHechas(turn: RepliedTurn): void;
  /** How the agent is to close the cards of its turn. Empty for a turn without cards. */
  kbCierreSiTarjetas(host: ChatHost): string;
}

/** Whether the message opened a turn. A note that only goes on with one did not. */
const opensTurn = (message: ChatMessage) =>
  message.role === 'user' &&
  !message._shared &&
  Boolean(
    (!message._system && !message._hidden) ||
      message._verifier ||
      message._paraTarjetas?.length ||
      (message._redrive && !message._sigueNota),
  );

/** Whether the user opened the turn. One that the application launched for some cards speaks of those alone. */
function isUsersOwn(history: readonly ChatMessage[]): boolean {
  const opening = history.findLast(opensTurn);
  return opening !== undefined && !opening._hidden && !opening._verifier && !opening._paraTarjetas?.length;
}

/** To call a card done again is new evidence: what was spent on it gets one more try. */
function giveBudgetBack(card: KanbanCard): void {
  if ((card.cierreCount ?? 0) >= KB_CIERRE_CAP) card.cierreCount = KB_CIERRE_CAP - 1;
  if ((card.verifyCount ?? 0) >= KB_VERIFY_CAP) card.verifyCount = KB_VERIFY_CAP - 1;
}

export function createClaims({ live, clock, tasks, save, repaint }: LifecyclePorts): Claims {
  function carriedCards({ panel, history }: ChatHost): readonly string[] {
    if (panel._turnTaskCards) return [...panel._turnTaskCards.keys()];
    return tasks.taskCardIds(panel._turnTaskUsers ?? tasks.taskUsersForTurn(history()));
  }

  const pendingTasks = (card: KanbanCard, history: readonly ChatMessage[]) =>
    history.filter(
      (task) =>
        task.role === 'user' &&
        task._taskPending &&
        tasks.taskCardIds([task], true, true).includes(card.id) &&
        !tasks.isOfAnotherRun(task, card),
    );

  /**
   * Ends what held the card's task, be it a question or the user's stop: its agent has gone on with it by what the user
   * has said since.
   */
  function release(card: KanbanCard, history: readonly ChatMessage[]): void {
    for (const task of pendingTasks(card, history)) {
      if (task._taskStopped) task._taskStopped = false;
      tasks.endWait(task, card.id);
    }
    delete card.waitingForUser;
  }

  return {
    kbReclamaHechas({ host, answer }) {
      const history = host.history();
      const claimed = tasks.doneIds(answer.text);
      // Only an agent's own chat has an id.
      if (claimed.length === 0 || !host.panel.convId || !isUsersOwn(history)) return;
      const carried = carriedCards(host);
      const reclaimed = claimed
        .filter((cardId) => !carried.includes(cardId))
        .flatMap((cardId) => openCardOf(live.KB, host, cardId) ?? [])
        .filter((card) => card.runState !== 'done' && pendingTasks(card, history).length > 0);
      if (reclaimed.length === 0) return;
      for (const card of reclaimed) {
        release(card, history);
        takeUp(live.KB, card, clock);
        giveBudgetBack(card);
      }
      attempt(save);
      attempt(repaint);
    },

    kbCierreSiTarjetas: ({ panel }) => (panel._turnTaskCards?.size ? `\n\n${KB_CIERRE_CLARO_ES}` : ''),
  };
}
