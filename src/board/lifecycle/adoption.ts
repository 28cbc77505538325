// A parked card leaves "Para revisar" only when the turn that is about to begin really carries its task.
import { attempt } from '../../base/answer.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { _esAviso } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { kbRealBoardOf } from '../live/general.ts';
import type { Board } from '../records.ts';
import type { LifecyclePorts } from './ports.ts';
import { AGENT_STOPPED } from './reasons.ts';
import { type BoardPhoto, openCardOf, photoOf, takeUp, wayBack } from './take-back.ts';

export interface Parked {
  isParked(cardId: string): boolean;
  /** What `look` answers while these cards count as not parked. They do not move. */
  asIfAtWork<T>(cardIds: ReadonlySet<string>, look: () => T): T;
}

const isVisible = (message: ChatMessage) =>
  message.role === 'user' && !message._hidden && !message._verifier && !message._shared && !_esAviso(message);

export function createAdoption(ports: LifecyclePorts, { isParked, asIfAtWork }: Parked) {
  const { live, clock, tasks, save, repaint } = ports;

  /** The tasks whose cards are all parked, with those of them that the chat may take back. */
  function parkedTasks(host: ChatHost, history: readonly ChatMessage[]): Map<ChatMessage, string[]> {
    const parked = new Map<ChatMessage, string[]>();
    const last = history.findLast(isVisible);
    if (!last) return parked;
    // A bare "go on" means what was stopped with the agent, and nothing else that rests.
    const isResumed = tasks.esSoloSigue(last);
    for (const task of history) {
      const isAsked = task._taskPending || task === last;
      const isMeant = Boolean(task._taskStopped) === isResumed;
      if (task.role !== 'user' || !isAsked || !isMeant || task._taskWaitingUser) continue;
      const cardIds = tasks.taskCardIds([task], true, true);
      if (cardIds.length === 0 || !cardIds.every(isParked)) continue;
      const open = cardIds.filter((cardId) => {
        const card = openCardOf(live.KB, host, cardId);
        if (!card || card.waitingForUser || tasks.isOfAnotherRun(task, card)) return false;
        return !isResumed || card.revisarMotivo === AGENT_STOPPED;
      });
      if (open.length > 0) parked.set(task, open);
    }
    return parked;
  }

  /** Takes cards back to work, and notes in `waysBack` how each of them gets back to where it was. */
  function take(cardIds: readonly string[], waysBack: Map<string, () => void>): void {
    const photos = new Map<Board, BoardPhoto>();
    for (const cardId of cardIds) {
      const board = kbRealBoardOf(live.KB, cardId);
      const card = board?.cards[cardId];
      if (!board || !card) continue;
      const photo = photos.get(board) ?? photoOf(board);
      photos.set(board, photo);
      waysBack.set(cardId, wayBack(board, card, photo));
      takeUp(live.KB, card, clock);
    }
  }

  return function kbAdoptaLoQueSeTrabaja(host: ChatHost): void {
    const history = host.history();
    const parked = parkedTasks(host, history);
    const candidates = new Set([...parked.values()].flat());
    if (candidates.size === 0) return;
    const chosen = asIfAtWork(candidates, () => tasks.taskUsersForTurn(history)).filter((task) => parked.has(task));
    const wanted = tasks.taskCardIds(chosen, false, true);

    const waysBack = new Map<string, () => void>();
    const carried = attempt(() => {
      take(
        [...candidates].filter((cardId) => wanted.includes(cardId)),
        waysBack,
      );
      return tasks.taskCardIds(tasks.taskUsersForTurn(history));
    });
    for (const [cardId, putBack] of [...waysBack].reverse()) {
      if (carried?.includes(cardId)) continue;
      attempt(putBack);
      waysBack.delete(cardId);
    }
    if (waysBack.size === 0) return;
    attempt(save);
    attempt(repaint);
  };
}
