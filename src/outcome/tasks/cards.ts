// Which cards a task owns.
import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { taskText, writtenText } from '../wait-answers.ts';
import { isGivenAway, isOfAnotherRun } from './holds.ts';
import { drives, esSoloSigue, isNamed } from './kinds.ts';

export type TaskCards = ReturnType<typeof createTaskCards>;

/** The live cards, for one stretch without a wait. Reads the board when it is first asked. */
export function cardFinder(board: CardBoard): (id: string) => KanbanCard | undefined {
  let byId: Map<string, KanbanCard> | undefined;
  return (id) => {
    byId ??= new Map(board.cards().map((card) => [card.id, card]));
    return byId.get(id);
  };
}

/** What was left unanswered: a task, or a note that the application wrote for some cards. */
const lastAsked = (history: readonly ChatMessage[]) =>
  history.findLast((message) => drives(message) && (message._paraTarjetas || !message._hidden));

export function createTaskCards(board: CardBoard) {
  const isParked = (id: string) => board.kbAparcadaId(id);

  function carriedCardIds(task: ChatMessage): string[] {
    // Another person's text may name any card.
    if (task._shared) return [];
    const text = taskText(task);
    const named = board.parseKbTaskText(text)?.id;
    // The cards on a message that answers a wait and adds a task belong to the answer, not to the new task.
    const isMixed = text !== writtenText(task);
    const carried = isMixed ? [] : [...(task._ownedCardIds ?? []), ...(task.kbCardIds ?? []), task.kbCard];
    return [...carried, named].flatMap((id) => id || []);
  }

  function cardIdsOf(task: ChatMessage, withWaiting: boolean, withParked: boolean): string[] {
    const lost = [...(task._retiredCardIds ?? []), ...((!withWaiting && task._taskWaitingUser?.ids) || [])];
    return carriedCardIds(task).filter((id) => !lost.includes(id) && (withParked || !isParked(id)));
  }

  function taskCardIds(tasks: readonly ChatMessage[], withWaiting = false, withParked = false): string[] {
    return [...new Set(tasks.flatMap((task) => cardIdsOf(task, withWaiting, withParked)))];
  }

  const isNote = (message: ChatMessage) =>
    Boolean(message._duenos?.length) && taskCardIds([message], true, true).length === 0;

  return {
    taskCardIds,
    isNote,

    turnoCardIds(panel: LiveChat, tasks: readonly ChatMessage[], withWaiting = false): string[] {
      const ids = taskCardIds(tasks, withWaiting, true);
      return ids.filter((id) => panel._turnTaskCards?.has(id) || !isParked(id));
    },

    kbSoloAparcadas(task: ChatMessage): boolean {
      const ids = taskCardIds([task], true, true);
      return ids.length > 0 && ids.every(isParked);
    },

    tarjetasDeLoCortado(history: readonly ChatMessage[]): string[] {
      const cut = lastAsked(history);
      return cut?._paraTarjetas ?? (cut ? taskCardIds([cut], true) : []);
    },

    pideSoloParadas(host: ChatHost): boolean {
      const history = host.history();
      const asked = lastAsked(history);
      if (!asked) return false;
      const cardOf = cardFinder(board);
      /**
       * Whether the user has stopped, deleted or given away all cards of a task. One that is gone or was played again
       * is no work of it any more.
       */
      function isStopped(task: ChatMessage): boolean {
        const ids = task._paraTarjetas ?? [...taskCardIds([task], true, true), ...(task._retiredCardIds ?? [])];
        const cards = ids
          .flatMap((id) => cardOf(id) ?? [])
          .filter((card) => isGivenAway(task, card, host) || !isOfAnotherRun(task, card));
        if (cards.length === 0) return ids.some(board.kbBorrada);
        return cards.every((card) => card.paradaPorTi || isGivenAway(task, card, host));
      }
      const noted = history.filter((task) => isNamed(task, asked._duenos) && !esSoloSigue(task));
      return [...noted, ...(noted.length > 0 && isNote(asked) ? [] : [asked])].every(isStopped);
    },
  };
}
